import type { TimerHandle } from '../playback-timers'
import type { PlaybackNetwork } from '../playback-eligibility'
import { activeContentItem, isNetworkFailure, isOfflineResumable } from './home-playback-rules'
import type { HomePlaybackCore, PlaybackRecovery } from './home-playback-types'

const RECONNECT_DELAY_MS = 350

/** Brings playback back after a loss: once after a moment, and again when the network returns. */
export function createPlaybackRecovery(core: HomePlaybackCore): PlaybackRecovery {
  const { state, timers } = core
  let disconnectSequence = 0
  let timer: TimerHandle | undefined

  function cancelTimer(): void {
    if (timer !== undefined) timers.cancelScheduled(timer)
    timer = undefined
  }

  function clear(): void {
    cancelTimer()
    state.pendingRecovery = null
  }

  function schedule(): void {
    if (state.network === 'offline' || !state.isVisible || state.seekGestureActive || timer !== undefined) return
    timer = timers.schedule(() => {
      timer = undefined
      attempt()
    }, RECONNECT_DELAY_MS)
  }

  function attempt(): boolean {
    const { pendingRecovery: pending, isDisposed, isVisible, network, seekGestureActive } = state
    if (!pending || isDisposed || !isVisible || network === 'offline' || seekGestureActive) return false
    if (activeContentItem(state)?.feedItemId !== state.activeFeedItemId) return false
    const progress = core.currentProgress()
    clear()
    if (pending.kind === 'descriptor') {
      state.resumeProgress = progress
      state.pendingSeekSeconds = progress.positionSeconds
      core.refresh.refreshActive('reconnect', pending.previous)
      return true
    }
    // It came back by itself.
    if (core.player.getSnapshot().state === 'playing') return false
    recovery.isPlayerAttempted = true
    core.activateAt(state.activeIndex, state.playbackRequested, progress)
    return true
  }

  function setNetwork(network: PlaybackNetwork): void {
    if (state.isDisposed || network === state.network) return
    const couldResume = isOfflineResumable(state)
    state.network = network
    state.eligibility = Object.freeze({ ...state.eligibility, network })
    if (network === 'offline') return leaveNetwork()
    if (couldResume && !state.pendingRecovery && isPlayerWaiting()) state.pendingRecovery = { kind: 'player' }
    if (!attempt()) core.publish()
  }

  /** What failed for lack of a network is no failure any more: it waits. */
  function leaveNetwork(): void {
    disconnectSequence += 1
    recovery.isPlayerAttempted = false
    cancelTimer()
    const previous = descriptorToRetry()
    const player = core.player.getSnapshot()
    if (player.state === 'failed' && isNetworkFailure(player)) state.pendingRecovery = { kind: 'player' }
    else if (previous) state.pendingRecovery = { kind: 'descriptor', previous }
    if (state.pendingRecovery) {
      state.message = null
      state.canRetry = false
    }
    core.publish()
  }

  function descriptorToRetry() {
    const { descriptorState } = state
    const item = activeContentItem(state)
    const hasFailed = descriptorState.status === 'unavailable' && descriptorState.reasonCode === 'refresh_network_error'
    if (!hasFailed || !item) return undefined
    return core.refresh.descriptors.get(item.feedItemId) ?? item.previewPlayback
  }

  function isPlayerWaiting(): boolean {
    if (state.descriptorState.status === 'refreshing') return false
    const { state: playerState } = core.player.getSnapshot()
    if (['idle', 'failed', 'preparing', 'buffering'].includes(playerState)) return true
    return ['ready', 'paused'].includes(playerState) && state.playbackRequested && !state.seekGestureActive
  }

  const recovery: PlaybackRecovery = {
    get disconnectSequence() {
      return disconnectSequence
    },
    isPlayerAttempted: false,
    clear,
    schedule,
    attempt,
    setNetwork,
  }
  return recovery
}
