/*
 * Prepares a drama's title for an invitation, with its length measured and cut in code points,
 * between removing the title marks and putting them back.
 */
import { codePointLength, cutToCodePoints } from '@/lib/code-points'
import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'

const LONGEST_TITLE = 20
const LONG_TITLE = 8

export interface InvitationTitle {
  text: string
  /** Set smaller, on two lines. */
  long: boolean
}

/** How an invitation names the drama. */
export function invitationTitle(dramaTitle: string): InvitationTitle {
  const name = titleWithoutMarks(dramaTitle)
  const length = codePointLength(name)
  // A name of 25 becomes its first 19 and the ellipsis, 20 in all; a name of exactly 20 stays
  // whole.
  const cut = length > LONGEST_TITLE ? `${cutToCodePoints(name, LONGEST_TITLE - 1)}…` : name
  return { text: cut ? titleInMarks(cut) : '首映礼邀请函', long: length > LONG_TITLE }
}
