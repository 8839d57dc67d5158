const LONGEST_MS = 60_000

/** For how long to rest before the next look at something that comes by itself: the longer it has been waited for, the longer. */
export const waitingPauseMs = (waitedMs: number, leastMs: number): number =>
  Math.min(Math.max(leastMs, waitedMs / 10), LONGEST_MS)
