import { onScopeDispose } from 'vue'
import { isAppVisible, onAppVisibility } from '@/platform/app-visibility'
import { captureRewardActor, type RewardActor } from './reward-actor'
import { hasSteadyClock, readClocks, type ClockReadings } from './watch-clock-sync'
import type { WatchRewardSample } from './watch-reward-sample'
import { createWatchRewardTrack, type WatchRewardTrack } from './watch-reward-track'

/** After such a gap the phone may have slept, and its clocks are compared with the server's anew. */
const MAX_GAP_MS = 30_000
const MAX_CLOCK_LEAD_MS = 2000

export type WatchRewardClock = ReturnType<typeof createWatchRewardClock>

/**
 * Measures what a signed-in viewer really watches and reports it in the server's time; the server decides what it is
 * worth. Called in a page's setup, and ends with the page.
 */
export function createWatchRewardClock() {
  let actor: RewardActor | null = null
  let track: WatchRewardTrack | undefined
  let lastReadings: ClockReadings | undefined
  let lastKnown: { actor: RewardActor; at: ClockReadings; offsetMs: number } | undefined
  let isHidden = !isAppVisible()

  const pause = (): void => track?.endStretch()

  function endTrack(): void {
    pause()
    track = undefined
  }

  function recalibrate(): void {
    const hasJumped = lastReadings !== undefined && !hasSteadyClock(lastReadings)
    if (actor && (hasJumped || actor.clock.offsetMs() !== null)) actor.clock.seal()
    actor = null
    endTrack()
    lastReadings = undefined
  }

  function checkClocks(sample: WatchRewardSample, now: ClockReadings): void {
    const hasGap = lastReadings && now.monotonicMs - lastReadings.monotonicMs >= MAX_GAP_MS
    if (lastReadings && (hasGap || !hasSteadyClock(lastReadings, now))) recalibrate()
    lastReadings = now
    const offsetMs = actor?.clock.offsetMs() ?? null
    const isFromFuture = offsetMs !== null && sample.grant.issuedAtMs - (now.monotonicMs + offsetMs) > MAX_CLOCK_LEAD_MS
    if (actor?.clock.isSealed() || isFromFuture) recalibrate()
  }

  /** A renewed grant takes over as soon as the video moves on; until then the old one counts. */
  function keepsOldGrant(old: WatchRewardTrack, sample: WatchRewardSample, nowMs: number): boolean {
    const offsetMs = old.actor.clock.offsetMs()
    const isValid = offsetMs === null || nowMs + offsetMs < old.sample.expiresAtMs
    const hasMoved = old.lastPositionMs() !== positionOf(sample)
    return sample.grant.issuedAtMs < old.sample.expiresAtMs && isValid && !hasMoved
  }

  function observe(sample: WatchRewardSample | null): void {
    const now = readClocks()
    if (sample) checkClocks(sample, now)
    const isActive = isPlaying(sample, now) && !isHidden
    if (track) {
      const isSameVideo = sample !== null && isSameBinding(track.sample, sample)
      const isSameGrant = sample?.grant.token === track.sample.grant.token
      const isAlive = track.actor.isCurrent()
      if (isSameVideo && !isSameGrant && isAlive && isActive && !track.isRejected()) {
        if (keepsOldGrant(track, sample, now.monotonicMs)) return
        track.record(positionOf(sample))
      }
      if (!isSameVideo || !isSameGrant || !isAlive) endTrack()
    }
    if (!sample || !isActive) return pause()
    track ??= startTrack(sample)
    if (!track || track.isRejected()) return
    track.record(positionOf(sample))
    track.report()
  }

  function startTrack(sample: WatchRewardSample): WatchRewardTrack | undefined {
    if (!actor?.isCurrent()) actor = captureRewardActor()
    if (!actor) return undefined
    void actor.clock.synchronize()
    return createWatchRewardTrack(sample, actor)
  }

  const stopVisibility = onAppVisibility((visibility) => {
    const wasHidden = isHidden
    isHidden = visibility === 'hidden'
    if (isHidden) pause()
    else if (wasHidden) recalibrate()
  })
  onScopeDispose(() => {
    stopVisibility()
    endTrack()
  })

  return {
    observe,
    pause,
    recalibrate,
    dispose: endTrack,

    /** The server's time as well as it is known; null when it isn't. */
    serverTimeMs(): number | null {
      const now = readClocks()
      const offsetMs = actor?.isCurrent() ? actor.clock.offsetMs() : null
      if (actor && offsetMs !== null) lastKnown = { actor, at: now, offsetMs }
      else if (!lastKnown?.actor.isCurrent() || !hasSteadyClock(lastKnown.at, now)) return null
      return lastKnown ? now.monotonicMs + lastKnown.offsetMs : null
    },
  }
}

const positionOf = ({ positionSeconds }: WatchRewardSample): number => Math.round(1000 * positionSeconds)

const isPlaying = (sample: WatchRewardSample | null, now: ClockReadings): boolean =>
  Boolean(sample?.active) && Number.isFinite(sample?.positionSeconds) && Number.isFinite(now.monotonicMs)

function isSameBinding(one: WatchRewardSample, other: WatchRewardSample): boolean {
  const keys = ['releaseId', 'episodeId', 'mediaId', 'generation', 'bindingId'] as const
  return keys.every((key) => one[key] === other[key])
}
