/*
 * Takes each player snapshot, stores it in the shared state and compares it with the one before,
 * so that entering a state acts once while repeats of it do not. A failure leads to a renewal or
 * to an error state, buffering arms the step down in quality, and a waiting resume position is
 * applied as soon as the player can take it.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { toDescriptorState } from '../playback-eligibility'
import type { DescriptorRenewal } from './descriptor-renewal'
import type { EpisodePlaybackCore } from './episode-playback-types'
import type { QualityControl } from './quality-control'

const REFUSALS = ['http_403', 'auth_expired']

interface ReactionParts {
  renewal: DescriptorRenewal
  quality: QualityControl
}

/** What follows when the player tells something: a fresh address, a step down, the place to go on. */
export function createPlayerReaction(core: EpisodePlaybackCore, { renewal, quality }: ReactionParts) {
  const { state, options, player, log } = core

  function takePlayerSnapshot(next: PlayerSnapshot): void {
    const previous = state.player
    state.player = next
    const hasEntered = (entered: PlayerSnapshot['state']): boolean =>
      next.state === entered && previous.state !== entered
    if (hasEntered('failed')) takeFailure(next)
    if (hasEntered('buffering')) {
      // Loading before the first picture is not logged as a stall.
      if (next.firstFrameObserved) log.startStall()
      quality.arm()
    } else if (next.state !== 'buffering') {
      if (previous.state === 'buffering') log.endStall(next.state)
      quality.cancel()
    }
    applyPendingResume()
    if (next.firstFrameObserved && state.carriedOver === 'pending') state.carriedOver = 'none'
    if (hasEntered('ended')) {
      state.playbackRequested = false
      state.replaysFromStart = true
    }
    core.publish()
    log.writeFirstFrame(next)
  }

  function takeFailure({ failureCode }: PlayerSnapshot): void {
    state.canRetry = true
    // One renewal is allowed until the flag is reset elsewhere; a second refusal goes to the
    // branch below.
    const canRefresh = state.descriptor && options.refreshDescriptor && !state.hasRefreshedAfterFailure
    if (canRefresh && REFUSALS.includes(failureCode ?? '')) {
      state.hasRefreshedAfterFailure = true
      void renewal.renew('failure')
    } else if (state.descriptorState.status === 'available') {
      // From here on the viewer decides: fresh addresses would only take the button away.
      renewal.cancel()
      state.descriptorState = toDescriptorState(null, failureCode ?? 'playback_failed')
    }
  }

  function applyPendingResume(): void {
    const { pendingResumeSeconds: target, player: current, descriptor } = state
    if (target === null || current.isSeeking || !['ready', 'playing'].includes(current.state)) return
    // A snapshot of the previous media or generation must not use up the position meant for the
    // new one.
    if (current.mediaId !== descriptor?.mediaId || current.mediaGeneration !== descriptor.generation) return
    // Cleared before the seek, so that a snapshot arriving during it finds nothing left to apply.
    state.pendingResumeSeconds = null
    player.seek(target, state.playbackRequested && core.isSeen())
  }

  return takePlayerSnapshot
}
