/*
 * Reads how far a video has played and loaded, and passes such readings on at a limited pace. A
 * newer reading replaces the one that waits; flush sends it at once and stop drops it.
 */
import type { PlaybackProgress } from '../player-types'

const INTERVAL_MS = 250

export function readProgress({ currentTime, duration, buffered }: HTMLVideoElement): PlaybackProgress {
  const positionSeconds = Number.isFinite(currentTime) ? currentTime : 0
  let bufferedUntilSeconds = positionSeconds
  // Loaded ranges can have gaps. At 12 s with 0–5 and 10–20 loaded the answer is 20; with no range
  // around the position it stays 12.
  for (let index = 0; index < buffered.length; index += 1) {
    const isAround = buffered.start(index) <= positionSeconds && buffered.end(index) >= positionSeconds
    if (isAround && Number.isFinite(buffered.end(index))) bufferedUntilSeconds = buffered.end(index)
  }
  return { positionSeconds, durationSeconds: Number.isFinite(duration) ? duration : 0, bufferedUntilSeconds }
}

/** Four reports a second are enough. What waits goes out before anything that happened after it. */
export function createProgressReports(send: (progress: PlaybackProgress) => void) {
  let lastSentAtMs = 0
  let pending: PlaybackProgress | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (!pending) return
    const progress = pending
    pending = undefined
    lastSentAtMs = performance.now()
    send(progress)
  }

  return {
    flush,
    report(progress: PlaybackProgress): void {
      pending = progress
      // After a report at 1000 ms, one at 1100 waits 150 ms, and one at 1180 goes out with that
      // same timer.
      const waitMs = lastSentAtMs + INTERVAL_MS - performance.now()
      if (lastSentAtMs === 0 || waitMs <= 0) flush()
      else timer ??= setTimeout(flush, waitMs)
    },
    stop(): void {
      pending = undefined
      clearTimeout(timer)
    },
  }
}
