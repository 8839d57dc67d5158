import type { WatchInterval } from './watch-reward-records'

const MAX_STEP_MS = 2500

interface Point {
  atMs: number
  positionMs: number
}

/** A stretch of playing, on the phone's monotonic clock. */
interface PlayedInterval {
  start: Point
  end: Point
}

/** Double speed, slow decoding and late reports included. Jumps and pictures that stand still are no playing. */
export function isPlayingStep(from: Point, to: Point): boolean {
  const elapsedMs = to.atMs - from.atMs
  const advanceMs = to.positionMs - from.positionMs
  if (elapsedMs <= 0 || elapsedMs > MAX_STEP_MS || advanceMs <= 0) return false
  return advanceMs <= 3 * elapsedMs + 250 && advanceMs >= (elapsedMs - 250) / 4
}

/** Turns positions into stretches of playing and keeps them until they are reported. */
export function createPlayedIntervals() {
  let queued: PlayedInterval[] = []
  let last: Point | undefined
  let lengthMs = 0

  return {
    /** How much playing waits to be reported. */
    lengthMs: () => lengthMs,
    /** Nothing once the stretch has ended. */
    lastPositionMs: () => last?.positionMs,
    endStretch: () => void (last = undefined),

    record(atMs: number, positionMs: number): void {
      if (last?.positionMs === positionMs) return
      const [from, to] = [last, { atMs, positionMs }]
      last = to
      if (!from || !isPlayingStep(from, to)) return
      lengthMs += to.atMs - from.atMs
      const open = queued.at(-1)
      if (open?.end === from) open.end = to
      else queued.push({ start: from, end: to })
    },

    take(count: number): PlayedInterval[] {
      const taken = queued.slice(0, count)
      queued = queued.slice(count)
      for (const { start, end } of taken) lengthMs -= end.atMs - start.atMs
      return taken
    },
  }
}

/** The part of the stretch in which the grant holds, in server time; null when there is none. */
export function toServerInterval(
  { start, end }: PlayedInterval,
  offsetMs: number,
  grant: { issuedAtMs: number; expiresAtMs: number },
): WatchInterval | null {
  const serverStart = Math.floor(start.atMs + offsetMs)
  const serverEnd = Math.floor(end.atMs + offsetMs)
  const from = Math.max(serverStart, grant.issuedAtMs)
  const to = Math.min(serverEnd, grant.expiresAtMs)
  if (!(to > from)) return null
  const speed = (end.positionMs - start.positionMs) / (end.atMs - start.atMs)
  const positionAt = (serverMs: number): number => start.positionMs + Math.round((serverMs - serverStart) * speed)
  const interval: WatchInterval = [from, to, positionAt(from), positionAt(to)]
  return interval[3] > interval[2] ? interval : null
}
