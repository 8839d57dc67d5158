import { monotonicNowMs, serverNowMs } from '@/platform/clock'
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

/**
 * How far the server's time is ahead of the clock that only grows. A video may just have come where nobody knows the server's time:
 * then its grant tells it.
 */
function serverAheadMs({ grant, expiresAtMs }: WatchRewardSample): number {
  const nowMs = serverNowMs()
  const isPossible = nowMs >= grant.issuedAtMs && nowMs < expiresAtMs
  return (isPossible ? nowMs : grant.issuedAtMs) - monotonicNowMs()
}

/**
 * How many videos wait to send their report again. They take turns: a server that takes none is asked no more often for many
 * videos than for one.
 */
let waitingCount = 0

export type WatchRewardTrack = ReturnType<typeof createWatchRewardTrack>

/** Records the playing of one binding under one grant, and reports it until the server has it or never wants it. */
export function createWatchRewardTrack(sample: WatchRewardSample, actor: RewardActor) {
  const { grant, expiresAtMs } = sample
  const played = createPlayedIntervals()
  const offsetMs = serverAheadMs(sample)
  let pending: WatchRewardReport | undefined
  let isBusy = false
  let isRejected = false

  const isWorthReporting = (): boolean => expiresAtMs + GRACE_MS > offsetMs + monotonicNowMs()

  function flush(isForced: boolean): void {
    if (isRejected || isBusy || !actor.isCurrent() || !isWorthReporting()) return
    if (!pending) {
      if (played.lengthMs() === 0 || (!isForced && played.lengthMs() < REPORT_THRESHOLD_MS)) return
      pending = takeReport()
    }
    if (pending) void send(pending)
  }

  const flushWhatIsDue = (isForced = false): void => flush(isForced || played.lastPositionMs() === undefined)

  function sendAgainLater(): void {
    isBusy = true
    waitingCount += 1
    setTimeout(() => {
      waitingCount -= 1
      isBusy = false
      flush(true)
    }, RETRY_MS * waitingCount)
  }

  function takeReport(): WatchRewardReport | undefined {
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
    if (outcome === 'retry') return sendAgainLater()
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
