import { keptText } from '@/features/account/kept-words'

/**
 * What somebody is saying of a work, or to the author of a comment. It is the same on all pages. What guests have written to others
 * waits until the sheet is closed.
 */
export const commentDraft = (releaseId: () => string, answeredId: () => string, isOpen = (): boolean => true) =>
  keptText(
    'comment',
    () => `${releaseId()} ${answeredId()}`,
    (place) => isOpen() && place.startsWith(`${releaseId()} `),
  )
