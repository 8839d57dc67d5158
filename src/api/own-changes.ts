import { monotonicNowMs } from '@/platform/clock'

/**
 * Servers answer reads from copies, which know of a change after a second at the latest. A read that speaks of what was just
 * changed waits for that. What somebody has done is therefore shown from the answer of the write.
 */
export const copies = { lagMs: 1000 }

/** When each path was changed last, in this order. Only reads that follow ask what they speak of: see `change-subjects.ts`. */
export const changedPaths = new Map<string, number>()
let lastMs = -Infinity

/** Call it when the server has taken a write, or may have. The request client does so by itself. */
export function noteOwnChange(path: string): void {
  lastMs = monotonicNowMs()
  changedPaths.delete(path)
  changedPaths.set(path, lastMs)
}

/** Whether a read may have to wait at all. */
export function hasJustChanged(): boolean {
  const sinceMs = monotonicNowMs() - lastMs
  return sinceMs >= 0 && sinceMs < copies.lagMs
}
