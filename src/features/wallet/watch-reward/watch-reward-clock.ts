/*
 * Sorts the player's samples into tracks, each for one viewer, one binding and one grant. A sample
 * first settles whether the current track may go on, then pauses it or adds the position and lets
 * the track report. Hiding the app ends the stretch, and coming back ends the track, so the next
 * active sample starts afresh.
 */
import { onScopeDispose } from 'vue'
import { isAppVisible, onAppVisibility } from '@/platform/app-visibility'
import { serverNowMs } from '@/platform/clock'
import { captureRewardActor, type RewardActor } from './reward-actor'
import type { WatchRewardSample } from './watch-reward-sample'
import { createWatchRewardTrack, type WatchRewardTrack } from './watch-reward-track'

export type WatchRewardClock = ReturnType<typeof createWatchRewardClock>

/**
 * Measures what a signed-in viewer really watches and reports it in the server's time; the server decides what it is
 * worth. Called in a page's setup, and ends with the page.
 */
export function createWatchRewardClock() {
  let actor: RewardActor | null = null
  let track: WatchRewardTrack | undefined
  let isHidden = !isAppVisible()

  const pause = (): void => track?.endStretch()

  function endTrack(): void {
    pause()
    track = undefined
  }

  /** A renewed grant takes over as soon as the video moves on; until then the old one counts. */
  const keepsOldGrant = (old: WatchRewardTrack, sample: WatchRewardSample): boolean =>
    sample.grant.issuedAtMs < old.sample.expiresAtMs &&
    serverNowMs() < old.sample.expiresAtMs &&
    old.lastPositionMs() === positionOf(sample)

  function observe(sample: WatchRewardSample | null): void {
    const isActive = isPlaying(sample) && !isHidden
    if (track) {
      const isSameVideo = sample !== null && isSameBinding(track.sample, sample)
      const isSameGrant = sample?.grant.token === track.sample.grant.token
      const isAlive = track.actor.isCurrent()
      if (isSameVideo && !isSameGrant && isAlive && isActive && !track.isRejected()) {
        if (keepsOldGrant(track, sample)) return
        // The step that led here was watched under the old grant. The new track starts from this
        // same position, so the step counts once.
        track.record(positionOf(sample))
      }
      if (!isSameVideo || !isSameGrant || !isAlive) endTrack()
    }
    // The track stays for the same video and grant; only its stretch ends, so the gap is not taken
    // for playing.
    if (!sample || !isActive) return pause()
    track ??= startTrack(sample)
    // A refused track is kept on purpose: without it, the next sample would start a new one under
    // the same grant.
    if (!track || track.isRejected()) return
    track.record(positionOf(sample))
    track.report()
  }

  function startTrack(sample: WatchRewardSample): WatchRewardTrack | undefined {
    if (!actor?.isCurrent()) actor = captureRewardActor()
    if (!actor) return undefined
    return createWatchRewardTrack(sample, actor)
  }

  const stopVisibility = onAppVisibility((visibility) => {
    const wasHidden = isHidden
    isHidden = visibility === 'hidden'
    if (isHidden) pause()
    // The phone may have slept.
    else if (wasHidden) endTrack()
  })
  onScopeDispose(() => {
    stopVisibility()
    endTrack()
  })

  // After dispose, another active sample can still start a new track.
  return { observe, pause, dispose: endTrack }
}

/**
 * Whole milliseconds let positions be compared exactly: 12.3456 s becomes 12346.
 */
const positionOf = ({ positionSeconds }: WatchRewardSample): number => Math.round(1000 * positionSeconds)

const isPlaying = (sample: WatchRewardSample | null): boolean =>
  Boolean(sample?.active) && Number.isFinite(sample?.positionSeconds)

function isSameBinding(one: WatchRewardSample, other: WatchRewardSample): boolean {
  // The grant is left out, since it can be renewed while the same video plays on.
  const keys = ['releaseId', 'episodeId', 'mediaId', 'generation', 'bindingId'] as const
  return keys.every((key) => one[key] === other[key])
}
