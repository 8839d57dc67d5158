import { invalidateNovelCaches } from '../../stories/novel/invalidate-novel-caches'
import type { EditorServer } from './editor-writing'

/** For looking at the editor without a story of one's own. */
export const SAMPLE_STANDING = { isReviewKnown: true, isProgressKnown: true, chapterCount: 8, wordCount: 8000 }

export const SAMPLE_SERVER: EditorServer = {
  async writeDetails({ revision, details }, known) {
    known.settle(details)
    await invalidateNovelCaches()
    return { kind: 'written', revision: revision + 1 }
  },
  async publishNovel() {
    await invalidateNovelCaches()
    return { kind: 'submitted' }
  },
}

/** Every save finds that somebody else was faster. */
export const withConflict = (server: EditorServer): EditorServer => ({
  ...server,
  writeDetails: async ({ revision }) => ({ kind: 'conflict', revision: revision + 2 }),
})
