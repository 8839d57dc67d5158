/*
 * Turns a manuscript into the records that the lists of works, adopted stories and releases send
 * out. The functions are independent readings of the same manuscript and store nothing. They share
 * statsOf, so a story shows the same numbers in both lists that carry them. Version and release
 * ids come from describeVersions, while online state and dates are read from the release itself.
 */
import type { WorkStatus } from '@/features/create/works/work-status-policy'
import type { Manuscript } from '../stories/manuscript'
import { describeDraft, describeVersions } from '../stories/inbox'

/** Where a story stands, in the words of the list of works. */
function workStatusOf({ release, reviewState, isPartial }: Manuscript): WorkStatus {
  // The order decides. An online release wins over a review that is still running, and a running
  // or failed review wins over "delisted".
  if (release?.isOnline) return 'published'
  if (reviewState === 'reviewing' || reviewState === 'rejected') return reviewState
  if (release) return 'delisted'
  return isPartial ? 'generating' : 'draft'
}

/** Every story that readers have is read a little more each day. */
export function statsOf({ release }: Manuscript) {
  // Whole days online are counted, so a release of three and a half days ago gives 3 days, 51
  // views and 6 likes. An offline or absent release gives zeros.
  const days = release?.isOnline ? Math.floor((Date.now() - Date.parse(release.publishedAt)) / 86_400_000) : 0
  return { viewCount: 17 * days, likeCount: 2 * days }
}

export function describeStoryWork(manuscript: Manuscript) {
  const { releasePreset, intro, title, tags } = manuscript
  const { releaseId, publishedVersionId } = describeVersions(manuscript)
  return {
    ...describeDraft(manuscript),
    metadata: { title, summary: intro, tags },
    releasePreset,
    stats: statsOf(manuscript),
    workStatus: workStatusOf(manuscript),
    publishedReleaseId: releaseId,
    publishedVersionId,
  }
}

/** A story that its teller has adopted. */
export function describeMineStory(manuscript: Manuscript) {
  const { assetId, title, intro, tags, chapters, cover, release, releasePreset, reviewState } = manuscript
  // The release id found here also decides whether publishedAt and productionVersionId are filled
  // or null.
  const { versionId, releaseId } = describeVersions(manuscript)
  return {
    assetId,
    versionId,
    title,
    summary: intro,
    tags,
    itemCount: chapters.length,
    releaseId,
    reviewState,
    visibility: releasePreset === 'private' ? 'private_draft' : 'public_candidate',
    publishedAt: releaseId ? release?.publishedAt : null,
    releasePreset,
    stats: statsOf(manuscript),
    coverUrl: cover?.url ?? null,
    coverMediaId: cover?.mediaId ?? null,
    productionVersionId: releaseId ? versionId : null,
  }
}

/**
 * Without a release the empty value is passed through, so a caller can drop it with "?? []" inside
 * flatMap.
 */
export const describeStoryRelease = ({ assetId, release }: Manuscript) =>
  release && {
    releaseId: release.releaseId,
    versionId: release.versionId,
    assetId,
    lifecycle: release.isOnline ? 'published' : 'delisted',
    publishedAt: release.publishedAt,
    createdAt: release.publishedAt,
  }
