/** Where a video stands, as everything that runs in step with it needs to know. */
export interface PlaybackClockSnapshot {
  /** Whole milliseconds from the video's beginning. */
  readonly positionMs: number
  /** Playing, with no seek and no seek gesture under way. */
  readonly advancing: boolean
  readonly seekGestureActive: boolean
}

export interface PlaybackClock {
  getClockSnapshot(): PlaybackClockSnapshot
  /** Calls the listener with each new snapshot. Gives the call that ends it. */
  subscribeClock(listener: (snapshot: PlaybackClockSnapshot) => void): () => void
}
