import { keptText } from '@/features/account/kept-words'

/** What somebody is saying of a work, or to the author of a comment. It is the same on all pages. */
export const commentDraft = (releaseId: () => string, answeredId: () => string) =>
  keptText('comment', () => `${releaseId()} ${answeredId()}`)
