import { CONTROLLABLE_STATES } from '@/components/consume/player-states'
import type { PlayerAdapter } from '@/components/consume/player-types'
import { isDescriptorExpired } from '../playback-eligibility'
import type { EpisodeSeeking } from './episode-seeking'
import type { EpisodePlaybackCore } from './episode-playback-types'
import type { QualityControl } from './quality-control'

interface RequestParts {
  adapter: PlayerAdapter
  seeking: EpisodeSeeking
  quality: QualityControl
}

/** Whether the episode is to play: what the viewer wants, as long as they can see it. */
export function createPlaybackRequest(core: EpisodePlaybackCore, { adapter, seeking, quality }: RequestParts) {
  const { state, player } = core

  function synchronize(): void {
    if (state.isDisposed) return
    const { descriptor, descriptorState, playbackRequested, pendingResumeSeconds, seekGestureActive } = state
    // While fresh addresses are on their way, the old ones still play.
    const isReady = descriptor !== null && descriptorState.status !== 'unavailable' && core.canPlay(descriptor)
    const isWanted = core.isSeen() && playbackRequested && !seekGestureActive && pendingResumeSeconds === null
    state.heldBack = isWanted && descriptor && isDescriptorExpired(descriptor) ? descriptor : null
    if (isWanted && isReady) player.play()
    else pausePlayer()
    core.publish()
  }

  /** A player that failed or has no source refuses; its surface must not go on by itself. */
  function pausePlayer(): void {
    if (!player.pause() && state.surfaceId) adapter.pause()
  }

  function cancelCarriedOver(): void {
    if (state.carriedOver === 'none') return
    state.carriedOver = 'cancelled'
    state.playbackRequested = false
  }

  function setPageVisible(isPageVisible: boolean): void {
    state.isPageVisible = isPageVisible
    if (!isPageVisible) {
      cancelCarriedOver()
      seeking.abandon()
      quality.cancel()
    }
    synchronize()
  }

  function setCovered(isCovered: boolean): void {
    state.isCovered = isCovered
    synchronize()
  }

  function takeAppVisibility(visibility: 'visible' | 'hidden'): void {
    state.isAppVisible = visibility === 'visible'
    if (!state.isAppVisible) cancelCarriedOver()
    synchronize()
  }

  function pausePlayback(): void {
    if (state.isDisposed) return
    if (state.carriedOver !== 'none') state.carriedOver = 'cancelled'
    state.playbackRequested = false
    seeking.abandon()
    quality.cancel()
    pausePlayer()
    core.publish()
  }

  function togglePlayback(): void {
    if (!CONTROLLABLE_STATES.includes(state.player.state)) return
    // A call pauses an episode, too. Its viewer sees that it stands still, and taps to go on.
    if (state.playbackRequested && state.player.state !== 'paused') return pausePlayback()
    state.carriedOver = 'none'
    state.playbackRequested = true
    state.heldBack = null
    if (state.player.state === 'ended') {
      player.seek(state.replaysFromStart ? 0 : state.player.positionSeconds, true)
      state.replaysFromStart = false
    } else if (state.pendingResumeSeconds === null) player.play()
    core.publish()
  }

  return { synchronize, togglePlayback, pausePlayback, setPageVisible, setCovered, takeAppVisibility }
}
