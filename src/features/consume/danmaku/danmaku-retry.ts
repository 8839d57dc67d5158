import type { TimerHandle } from '../playback/playback-timers'

/** What decides over time and chance. Tests bring their own. */
export interface RetryTimers {
  schedule?(action: () => void, delayMs: number): TimerHandle
  cancelScheduled?(handle: TimerHandle): void
  /** In [0, 1). */
  random?(): number
}

/** Waits as long as the table says, and its last entry for every further try. */
export function createRetry(delaysMs: readonly number[], timers: RetryTimers = {}) {
  const { schedule = setTimeout, cancelScheduled = clearTimeout, random = Math.random } = timers
  let tries = 0
  let waiting: { handle: TimerHandle } | undefined

  return {
    isWaiting: () => waiting !== undefined,
    start(action: () => void): void {
      const delayMs = delaysMs[Math.min(tries, delaysMs.length - 1)] ?? 0
      tries += 1
      const run = (): void => {
        waiting = undefined
        action()
      }
      // Phones that failed together must not come back together.
      waiting = { handle: schedule(run, Math.round(delayMs * (0.8 + 0.4 * random()))) }
    },
    cancel(): void {
      if (waiting) cancelScheduled(waiting.handle)
      waiting = undefined
    },
    /** The next wait is the shortest again. */
    reset: () => void (tries = 0),
  }
}

export type Retry = ReturnType<typeof createRetry>
