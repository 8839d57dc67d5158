import { prefersReducedMotion } from '@/platform/system-info'
import type { ActiveDanmaku } from './danmaku-screen'

interface Flight extends Pick<ActiveDanmaku, 'lane' | 'durationSeconds' | 'own'> {
  readonly widthPx: number
}

const GAP_PX = 20
/** Where danmaku stand instead of flying, a short one would be gone before anybody has read it. */
const LEAST_STANDING_MS = 3000
/** Later, nobody would know what it is about. */
const LONGEST_WAIT_MS = 3000

/**
 * Several danmaku of a lane can come due at once. Tells how long each of them waits beyond the edge, so that it doesn't
 * run into the one before it. Time stands still while the video does.
 */
export function createDanmakuSpacing(nowMs: () => number) {
  const lastStarts = new Map<number, Flight & { startMs: number }>()
  let playedMs = 0
  let runningSince: number | undefined

  const readPlayed = (): number => playedMs + (runningSince === undefined ? 0 : nowMs() - runningSince)

  /** When the lane is free for it. */
  function freeMsOf(flight: Flight, layerWidthPx: number): number {
    const before = lastStarts.get(flight.lane)
    return before ? before.startMs + distanceMs(before, flight, layerWidthPx) : readPlayed()
  }

  return {
    setAdvancing(isAdvancing: boolean): void {
      playedMs = readPlayed()
      runningSince = isAdvancing ? nowMs() : undefined
    },
    waitMsOf(flight: Flight, layerWidthPx: number): number {
      const now = readPlayed()
      const before = lastStarts.get(flight.lane)
      // The viewer's own one answers a tap.
      const startMs = flight.own ? now : Math.max(now, freeMsOf(flight, layerWidthPx))
      if (!before || startMs >= before.startMs) lastStarts.set(flight.lane, { ...flight, startMs })
      return Math.round(startMs - now)
    },
    /** False where it would come too late. */
    hasRoomFor: (flight: Flight, layerWidthPx: number): boolean =>
      freeMsOf(flight, layerWidthPx) <= readPlayed() + LONGEST_WAIT_MS,
    /** For danmaku that have set off before: the last of each lane comes in now, those before it are further on. */
    waitsOfFlying(flights: readonly Flight[], layerWidthPx: number): number[] {
      const now = readPlayed()
      const next = new Map<number, Flight & { startMs: number }>()
      const starts = [...flights].reverse().map((flight) => {
        const behind = next.get(flight.lane)
        const startMs = behind ? behind.startMs - distanceMs(flight, behind, layerWidthPx) : now
        if (!behind) lastStarts.set(flight.lane, { ...flight, startMs })
        next.set(flight.lane, { ...flight, startMs })
        return Math.round(startMs - now)
      })
      return starts.reverse()
    },
    /** The screen is empty again. */
    clear: () => lastStarts.clear(),
  }
}

type Width = Pick<Flight, 'durationSeconds' | 'widthPx'>

const msPerPx = ({ durationSeconds, widthPx }: Width, layerWidthPx: number): number =>
  (durationSeconds * 1000) / (layerWidthPx + widthPx)

/** How long a danmaku has its lane for itself: longer texts take longer to read, too. */
export function comingInMs(flight: Width, layerWidthPx: number): number {
  const flyingMs = (flight.widthPx + GAP_PX) * msPerPx(flight, layerWidthPx)
  return prefersReducedMotion() ? Math.max(flyingMs, LEAST_STANDING_MS) : flyingMs
}

/** Time from one start to the next: the first has come in by then, and the second, if it is faster, never reaches it. */
function distanceMs(first: Flight, second: Flight, layerWidthPx: number): number {
  const catchingUp = first.durationSeconds * 1000 - (layerWidthPx - GAP_PX) * msPerPx(second, layerWidthPx)
  return Math.max(comingInMs(first, layerWidthPx), catchingUp)
}
