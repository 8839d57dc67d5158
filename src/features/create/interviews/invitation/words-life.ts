import { hasOutlived } from '@/platform/clock'

/** What somebody who was invited has told stays on the phone no longer than this, sent or not. */
const LIFE_MS = 24 * 3_600_000

/** By the stamps of `Date.now()` and of `serverNowMs()`. */
export const areWordsOver = (writtenAt: number, serverWrittenAt?: number): boolean =>
  hasOutlived(LIFE_MS, writtenAt, serverWrittenAt)
