/*
 * Builds the detail of a demo story by passing a hand-made answer through
 * `decodeNovelReleaseDetail`, so that sample pages receive the same type as fetched ones. An id
 * that is not among the demo releases gives null.
 */
import { DEMO_NOVEL_RELEASES, demoNovelChapterCount } from '../content/demo-novels'
import { decodeNovelReleaseDetail, type NovelReleaseDetail } from '../content/novel-release-detail'

/** A story for pages that are shown with sample data. */
export function sampleNovelDetail(releaseId: string): NovelReleaseDetail | null {
  const card = DEMO_NOVEL_RELEASES.find((sample) => sample.releaseId === releaseId)
  if (!card) return null
  return decodeNovelReleaseDetail({
    releaseId,
    versionId: `demo-version-${releaseId}`,
    publicContentCard: card,
    novelDetail: {
      chapterCount: demoNovelChapterCount(releaseId) ?? 0,
      wordCount: 0,
      engagement: { wishCount: 0, viewer: null },
      adaptation: { state: 'wishable', dramaReleaseId: null },
    },
  })
}
