export type TimerHandle = ReturnType<typeof setTimeout>

/** One-shot timers. Whoever creates a player may drive them with a clock of its own. */
export interface PlaybackTimers {
  schedule(action: () => void, delayMs: number): TimerHandle
  cancelScheduled(handle: TimerHandle): void
}

export const systemTimers: PlaybackTimers = {
  schedule: (action, delayMs) => setTimeout(action, delayMs),
  cancelScheduled: (handle) => clearTimeout(handle),
}
