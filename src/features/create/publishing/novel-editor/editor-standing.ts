/*
 * Reads progress, publication and the story's record side by side and writes what they tell into
 * the editor's shared standing. A story that turns out to be published also sends the visitor on
 * to its public page. A reply that arrives after the page was left changes nothing in the
 * standing.
 */
import type { NovelDraft } from '../../stories/novel/novel-draft'
import { fetchNovelProgress, fetchNovelPublication } from '../../stories/novel/novel-client'
import type { EditorVisit } from './editor-visit'
import type { NovelEditorCore } from './novel-editor-core'

export const openPublishedNovel = (visit: EditorVisit, releaseId: string): void =>
  void visit.leadOn('/pages/consume/novel-detail', { releaseId })

/** Reads whether the story may be published, and whether it may still be edited. */
export function createEditorStanding({ visit, story, standing, readStory }: NovelEditorCore) {
  return {
    /** Gives the story as it was read, if it could be. */
    async loadPublishState(): Promise<NovelDraft | null> {
      const { novelId } = story
      if (!novelId) return null
      const isCurrent = visit.capture()
      const [progress, publication, record] = await Promise.all([
        fetchNovelProgress({ novelId }),
        fetchNovelPublication(novelId),
        readStory(isCurrent),
      ])
      if (!isCurrent()) return null
      const { chapters: chapterCount, wordCount } = progress.ok ? progress.data : { chapters: 0, wordCount: 0 }
      // A failed reading counts as 0 chapters and 0 words, so isProgressKnown has to be looked at
      // before the numbers.
      Object.assign(standing, { isProgressKnown: progress.ok, chapterCount, wordCount })
      standing.isPublished = publication.ok && publication.data.state === 'published'
      if (publication.ok && publication.data.state === 'published')
        openPublishedNovel(visit, publication.data.releaseId)
      if (!record) return null
      // Both replies are needed: with one of them missing, isInReview being false proves nothing.
      standing.isReviewKnown = publication.ok && record.ok
      standing.isInReview = record.ok && record.data.submission !== null
      return record.ok ? record.data.draft : null
    },
  }
}
