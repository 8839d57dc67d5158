const LONGEST_MS = 60_000

/** For how long to rest before the next look at something that comes by itself: the longer it has been waited for, the longer. */
export const waitingPauseMs = (waitedMs: number, leastMs: number): number =>
  Math.min(Math.max(leastMs, waitedMs / 10), LONGEST_MS)

/** For looks that a clock begins: after each failure in a row, twice as many of them are left out, for up to a minute. */
export function createLookSkips(everyMs: number) {
  let failures = 0
  let skips = 0
  return {
    mayLook(): boolean {
      skips -= 1
      return skips < 0
    },
    note(hasWorked: boolean): void {
      failures = hasWorked ? 0 : failures + 1
      skips = Math.min(2 ** failures, LONGEST_MS / everyMs) - 1
    },
  }
}
