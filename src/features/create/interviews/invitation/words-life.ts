/** What somebody who was invited has told stays on the phone no longer than this, sent or not. */
const LIFE_MS = 24 * 3_600_000

/** A clock that was set back tells nothing of an age, so words of the future are over, too. */
export function areWordsOver(writtenAt: number): boolean {
  const ageMs = Date.now() - writtenAt
  return ageMs < 0 || ageMs > LIFE_MS
}
