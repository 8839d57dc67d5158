export type TimerHandle = ReturnType<typeof setTimeout>

/** One-shot timers. Whoever creates a player may drive them with a clock of its own. */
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
