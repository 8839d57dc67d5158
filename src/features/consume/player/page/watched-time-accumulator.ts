import type { PlayerSnapshot } from '@/components/consume/player-types'

/** Progress comes several times a second. A longer step is a jump. */
const MAX_STEP_MS = 2000

/** Adds up how much of a video was really watched, and tells the total whenever it has grown by `portionMs`. */
export function createWatchedTimeAccumulator(portionMs: number, tell: (watchedMs: number) => void) {
  let lastSeconds: number | undefined
  let watchedMs = 0
  let toldMs = 0

  return {
    observe(player: Pick<PlayerSnapshot, 'state' | 'firstFrameObserved' | 'isSeeking' | 'positionSeconds'>): void {
      const { state, firstFrameObserved, isSeeking, positionSeconds } = player
      if (!Number.isFinite(positionSeconds) || positionSeconds < 0) return
      const previous = lastSeconds
      lastSeconds = positionSeconds
      if (previous === undefined || state !== 'playing' || !firstFrameObserved || isSeeking) return
      const stepMs = Math.round(1000 * (positionSeconds - previous))
      if (stepMs <= 0 || stepMs > MAX_STEP_MS) return
      watchedMs += stepMs
      if (watchedMs < toldMs + portionMs) return
      toldMs = watchedMs
      tell(watchedMs)
    },
  }
}
