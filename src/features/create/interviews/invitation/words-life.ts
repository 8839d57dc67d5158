import { ageMs } from '@/platform/clock'

/** What somebody who was invited has told stays on the phone no longer than this, sent or not. */
const LIFE_MS = 24 * 3_600_000

export const areWordsOver = (writtenAt: number): boolean => ageMs(writtenAt) > LIFE_MS
