import { monotonicNowMs } from '@/platform/clock'
import { CLOCK_TIMEOUT_MS, fetchWatchClock } from './watch-reward-calls'

const TOLERANCE_MS = 1000
const PROBES = 3
const FIRST_WAIT_MS = 5000
const MAX_WAIT_MS = 300_000

export interface ClockReadings {
  readonly monotonicMs: number
  readonly wallMs: number
}

export const readClocks = (): ClockReadings => ({ monotonicMs: monotonicNowMs(), wallMs: Date.now() })

/** False when the user, or the phone, has set the clock since the earlier readings. */
export function hasSteadyClock(earlier: ClockReadings, now = readClocks()): boolean {
  const elapsedMs = now.monotonicMs - earlier.monotonicMs
  return elapsedMs >= 0 && Math.abs(elapsedMs - (now.wallMs - earlier.wallMs)) <= TOLERANCE_MS
}

export type WatchClockSync = ReturnType<typeof createWatchClockSync>

/** Finds out how far the server's clock is ahead of the phone's monotonic one. */
export function createWatchClockSync(isCurrent: () => boolean, fetchClock: typeof fetchWatchClock = fetchWatchClock) {
  const createdAt = readClocks()
  let offsetMs: number | null = null
  let isSealed = false
  let running: Promise<number | null> | undefined
  let nextAttemptMs = -Infinity
  let waitMs = FIRST_WAIT_MS

  function isSteady(): boolean {
    if (!hasSteadyClock(createdAt)) isSealed = true
    return !isSealed
  }

  async function probe(): Promise<{ offsetMs: number; networkMs: number } | undefined> {
    const sentMs = monotonicNowMs()
    const answer = await fetchClock().catch(() => undefined)
    const receivedMs = monotonicNowMs()
    if (!answer) return undefined
    const networkMs = receivedMs - sentMs - (answer.sentAtMs - answer.receivedAtMs)
    if (!(networkMs >= -1 && networkMs <= CLOCK_TIMEOUT_MS)) return undefined
    return { offsetMs: (answer.receivedAtMs - sentMs + answer.sentAtMs - receivedMs) / 2, networkMs }
  }

  /** The answer that was least on its way tells the time best. */
  async function measure(): Promise<number | null> {
    let best: { offsetMs: number; networkMs: number } | undefined
    for (let tries = 0; tries < PROBES && isCurrent() && !isSealed; tries += 1) {
      const answer = await probe()
      if (!isSteady()) return null
      if (answer && answer.networkMs < (best?.networkMs ?? Infinity)) best = answer
    }
    if (best && isCurrent() && !isSealed) offsetMs = best.offsetMs
    return offsetMs
  }

  async function run(): Promise<number | null> {
    const found = await measure()
    running = undefined
    if (found === null && !isSealed && isCurrent()) {
      nextAttemptMs = monotonicNowMs() + waitMs
      waitMs = Math.min(2 * waitMs, MAX_WAIT_MS)
    }
    return found
  }

  return {
    /** Server time minus monotonic time; null until it is known. */
    offsetMs: () => offsetMs,
    isSealed: () => isSealed,
    /** Nothing new is measured from now on. What is known still holds for what was recorded before. */
    seal: () => void (isSealed = true),
    waitMs: () => Math.max(0, nextAttemptMs - monotonicNowMs()),

    async synchronize(): Promise<number | null> {
      if (!isCurrent()) return null
      if (offsetMs !== null || isSealed) return offsetMs
      if (!isSteady() || monotonicNowMs() < nextAttemptMs) return null
      running ??= run()
      return running
    },
  }
}
