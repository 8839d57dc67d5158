import { monotonicNowMs } from '@/platform/clock'

/**
 * Servers answer reads from copies, which know of a change after a second at the latest. A read that speaks of what was just
 * changed waits for that. What somebody has done is therefore shown from the answer of the write.
 */
export const copies = { lagMs: 1000 }

interface OwnChange {
  path: string
  atMs: number
}

/** Those that came shortly one after the other. Only reads that follow ask what they speak of: see `change-subjects.ts`. */
export const ownChanges: OwnChange[] = []

/** Whether a read may have to wait at all. */
export function hasJustChanged(): boolean {
  const sinceMs = monotonicNowMs() - (ownChanges.at(-1)?.atMs ?? -Infinity)
  return sinceMs >= 0 && sinceMs < copies.lagMs
}

/** Call it when the server has taken a write, or may have. The request client does so by itself. */
export function noteOwnChange(path: string): void {
  if (!hasJustChanged()) ownChanges.length = 0
  ownChanges.push({ path, atMs: monotonicNowMs() })
}
