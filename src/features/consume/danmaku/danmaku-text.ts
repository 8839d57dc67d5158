import { codePointLength, cutToCodePoints } from '@/lib/code-points'

export const DANMAKU_MAX_LENGTH = 40

/** What a composer keeps of the text that is being written. */
export const clampDanmakuDraft = (text: string): string =>
  cutToCodePoints(text.replace(/[\r\n\t]+/g, ' '), DANMAKU_MAX_LENGTH)

/** The text as it is sent; "" when it can't be. */
export function danmakuToSend(draft: string): string {
  const text = clampDanmakuDraft(draft).normalize('NFC').replace(/ {2,}/g, ' ').trim()
  return codePointLength(text) > DANMAKU_MAX_LENGTH ? '' : text
}

/** The text with an emoji at its end, or as it was when there is no room for all of it. */
export const withEmoji = (draft: string, emoji: string): string =>
  codePointLength(draft + emoji) > DANMAKU_MAX_LENGTH ? draft : draft + emoji
