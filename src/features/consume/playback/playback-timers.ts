export type TimerHandle = ReturnType<typeof setTimeout>

/** One-shot timers. A player can be given others, with a clock of their own. */
export interface PlaybackTimers {
  schedule(action: () => void, delayMs: number): TimerHandle
  cancelScheduled(handle: TimerHandle): void
}

/** A timer that is set for longer fires at once. */
const LONGEST_DELAY_MS = 2 ** 31 - 1

export const systemTimers: PlaybackTimers = {
  schedule: (action, delayMs) => setTimeout(action, Math.min(delayMs, LONGEST_DELAY_MS)),
  cancelScheduled: (handle) => clearTimeout(handle),
}
