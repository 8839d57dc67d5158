import { monotonicNowMs } from '@/platform/clock'
import { createPlayedIntervals, toServerInterval } from './played-intervals'
import type { RewardActor } from './reward-actor'
import { sendWatchReward } from './watch-reward-calls'
import type { WatchInterval, WatchRewardReport } from './watch-reward-records'
import type { WatchRewardSample } from './watch-reward-sample'

const REPORT_THRESHOLD_MS = 5000
const RETRY_MS = 5000
const MAX_INTERVALS = 64
/** How long after a grant's end the server still takes what was watched under it. */
const GRACE_MS = 86_400_000

export type WatchRewardTrack = ReturnType<typeof createWatchRewardTrack>

/** Records the playing of one binding under one grant, and reports it until the server has it or never wants it. */
export function createWatchRewardTrack(sample: WatchRewardSample, actor: RewardActor) {
  const { grant, expiresAtMs } = sample
  const played = createPlayedIntervals()
  const startedAtMs = monotonicNowMs()
  let pending: WatchRewardReport | undefined
  let isBusy = false
  let isRejected = false

  /** How long reporting still makes sense. */
  function remainingMs(): number {
    const offsetMs = actor.clock.offsetMs()
    const endMs = offsetMs === null ? startedAtMs + expiresAtMs - grant.issuedAtMs : expiresAtMs - offsetMs
    return endMs + GRACE_MS - monotonicNowMs()
  }

  function flush(isForced: boolean): void {
    if (isRejected || isBusy || !actor.isCurrent() || !(remainingMs() > 0)) return
    if (!pending) {
      if (played.lengthMs() === 0 || (!isForced && played.lengthMs() < REPORT_THRESHOLD_MS)) return
      const offsetMs = actor.clock.offsetMs()
      if (offsetMs === null) return void waitForClock(isForced)
      pending = takeReport(offsetMs)
    }
    if (pending) void send(pending)
  }

  const flushWhatIsDue = (isForced = false): void => flush(isForced || played.lastPositionMs() === undefined)

  function retryAfter(delayMs: number): void {
    isBusy = true
    setTimeout(() => {
      isBusy = false
      flush(true)
    }, delayMs)
  }

  async function waitForClock(isForced: boolean): Promise<void> {
    if (actor.clock.isSealed()) return
    isBusy = true
    const offsetMs = await actor.clock.synchronize()
    isBusy = false
    if (!actor.isCurrent()) return
    if (offsetMs !== null) return flushWhatIsDue(isForced)
    const leftMs = remainingMs()
    if (!actor.clock.isSealed() && leftMs > 0) retryAfter(Math.min(leftMs, Math.max(RETRY_MS, actor.clock.waitMs())))
  }

  function takeReport(offsetMs: number): WatchRewardReport | undefined {
    const intervals: WatchInterval[] = []
    while (intervals.length === 0 && played.lengthMs() > 0) {
      for (const interval of played.take(MAX_INTERVALS)) {
        const converted = toServerInterval(interval, offsetMs, { issuedAtMs: grant.issuedAtMs, expiresAtMs })
        if (converted) intervals.push(converted)
      }
    }
    const { releaseId, episodeId, mediaId, generation } = sample
    return intervals.length > 0
      ? { releaseId, episodeId, mediaId, generation, grant: grant.token, intervals }
      : undefined
  }

  async function send(report: WatchRewardReport): Promise<void> {
    isBusy = true
    const outcome = await sendWatchReward(report)
    isBusy = false
    if (!actor.isCurrent()) return
    if (outcome === 'retry') return retryAfter(RETRY_MS)
    isRejected = outcome === 'rejected'
    pending = undefined
    flushWhatIsDue()
  }

  return {
    sample,
    actor,
    isRejected: () => isRejected,
    lastPositionMs: played.lastPositionMs,

    record(positionMs: number): void {
      played.record(Math.floor(monotonicNowMs()), positionMs)
    },
    /** Reports once enough has come together. */
    report: () => flush(false),
    /** The viewer stopped watching. What was recorded is reported at once. */
    endStretch(): void {
      played.endStretch()
      flush(true)
    },
  }
}
