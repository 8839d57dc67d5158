/*
 * Lays out the words of the invitation as boxes with fixed places, and gives the same words as
 * plain lines for reading aloud. Both take their texts from `invitationTexts`, so a text added
 * there has to be put into both by hand. The spoken lines name the times and the seat in words,
 * which the boxes leave to the art.
 */
import type { LetterBox } from '../invite/letter/letter-layout'
import type { invitationTexts } from './invitation-texts'

type Texts = ReturnType<typeof invitationTexts>

const GILT = '#8a5a17'
const KIND = '首映礼专属邀请'

/** Where the words stand on the letter that is checked at the door. Its art names the times and the seat. */
export function checkInLetter(texts: Texts): LetterBox[] {
  // Two lines of 24 fit into the height of 54 and end at 118; a short title ends at 106. Both stay
  // above the description at 128.
  const title = texts.isLong
    ? { top: 64, size: 20, lineHeight: 24, height: 54, spacing: 1, maxLines: 2 }
    : { top: 72, size: 24, lineHeight: 34, height: 34, spacing: 1.2 }
  // Shared by the facts; where it is spread before `size`, as for the inviter, the later value
  // wins.
  const fact = { size: 14, smallest: 5, lineHeight: 21, weight: 600 }
  return [
    { text: KIND, x: 24, top: 48, width: 240, size: 10, lineHeight: 12, spacing: 2, color: GILT },
    { text: texts.title, x: 24, width: 240, smallest: 14, isSerif: true, weight: 600, ...title },
    {
      text: texts.description,
      x: 31,
      top: 128,
      width: 229,
      size: 12,
      smallest: 10,
      lineHeight: 19,
      maxLines: 5,
      height: 95,
    },
    { text: texts.date, x: 57, top: 252, width: 173, ...fact },
    { text: texts.checkIn, x: 69, top: 308, width: 150, ...fact },
    { text: texts.seat, x: 69, top: 364, width: 150, ...fact, color: '#e6cba9' },
    { text: texts.inviter, x: 78, top: 503, width: 73, ...fact, size: 18, align: 'right' },
    { text: '敬邀', x: 157, top: 503, width: 36, ...fact, size: 16, isSerif: true },
    { text: `票号 ${texts.number}`, x: 43, top: 532, width: 201, size: 10, smallest: 5, lineHeight: 14, color: GILT },
  ]
}

/** The same for those who can't see it. */
export const readCheckInLetter = ({ title, description, date, checkIn, seat, inviter, number }: Texts): string =>
  [
    KIND,
    title,
    description,
    `首映时间 ${date}`,
    `检票时间 ${checkIn}`,
    `您的席位 ${seat}`,
    `${inviter} 敬邀`,
    `票号 ${number}`,
  ].join('\n')
