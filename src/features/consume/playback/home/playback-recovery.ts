/*
 * Keeps at most one way back to playing in `pendingRecovery` and decides when to take it. Failures
 * and lost networks go through `wait`, which stores the recovery and, if conditions allow, starts
 * a timer. The timer, a returning network and outside callers all end in `attempt`, which either
 * refreshes the descriptor or activates the same entry again. `hasTriedPlayer` keeps a video that
 * fails again from being reloaded without end; losing the network or `allowAnotherTry` resets it.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { TimerHandle } from '../playback-timers'
import type { PlaybackNetwork } from '../playback-eligibility'
import { activeContentItem, isNetworkFailure, isOfflineResumable } from './home-playback-rules'
import type { Recovery, StateOf } from './home-playback-state'
import type { HomePlaybackCore, PlaybackRecovery } from './home-playback-types'

const RECONNECT_DELAY_MS = 350

/** Brings playback back after a loss: once after a moment, and again when the network returns. */
export function createPlaybackRecovery(core: HomePlaybackCore, state: StateOf<'recovery'>): PlaybackRecovery {
  const { timers, status, place } = core
  let disconnectSequence = 0
  /** One automatic try per activation. */
  let hasTriedPlayer = false
  let timer: TimerHandle | undefined

  function cancelTimer(): void {
    // An undefined `timer` means that none is running, which `wait` relies on.
    if (timer !== undefined) timers.cancelScheduled(timer)
    timer = undefined
  }

  function clear(): void {
    cancelTimer()
    state.pendingRecovery = null
  }

  /** What waits has not failed yet: its viewer is told nothing. */
  function wait(recovery: Recovery): void {
    // The newest recovery replaces the one before, but a running timer is not extended: calls at 0
    // ms and 200 ms lead to one attempt at 350 ms, with the second recovery. When no timer may
    // start, the recovery stays stored until somebody calls `attempt`.
    state.pendingRecovery = recovery
    status.tell(state.descriptorState)
    if (state.network === 'offline' || !state.isVisible || state.seekGestureActive || timer !== undefined) return
    timer = timers.schedule(() => {
      // Dropped before the attempt, so that a `wait` that follows from it can start a new timer.
      timer = undefined
      attempt()
    }, RECONNECT_DELAY_MS)
  }

  function attempt(): boolean {
    const { pendingRecovery: pending, isDisposed, isVisible, network, seekGestureActive } = state
    // Returning here keeps what is pending, so a later call can still take it.
    if (!pending || isDisposed || !isVisible || network === 'offline' || seekGestureActive) return false
    if (activeContentItem(state)?.feedItemId !== state.activeFeedItemId) return false
    // Cleared before acting, since the steps below may store a new recovery that must survive.
    clear()
    if (pending.kind === 'descriptor') {
      core.refresh.refreshActive('reconnect', pending.previous)
      return true
    }
    // It came back by itself.
    if (core.player.getSnapshot().state === 'playing') return false
    hasTriedPlayer = true
    // `place.current()` is evaluated before `activateAt` runs, so it still reads the place of the
    // old player.
    core.activation.activateAt(state.activeIndex, state.playbackRequested, place.current())
    return true
  }

  // False leaves the failure to the caller.
  function takeFailure(snapshot: PlayerSnapshot): boolean {
    const mayTry = isNetworkFailure(snapshot) && !hasTriedPlayer
    if (!mayTry && !isOfflineResumable(state)) return false
    wait({ kind: 'player' })
    return true
  }

  function setNetwork(network: PlaybackNetwork): void {
    if (state.isDisposed || network === state.network) return
    // Asked before the new network is stored, because the rule reads the state as a whole.
    const couldResume = isOfflineResumable(state)
    state.network = network
    if (network === 'offline') return leaveNetwork()
    if (couldResume && !state.pendingRecovery && isPlayerWaiting()) wait({ kind: 'player' })
    if (!attempt()) core.publish()
  }

  /** What failed for lack of a network is no failure any more: it waits. */
  function leaveNetwork(): void {
    disconnectSequence += 1
    hasTriedPlayer = false
    // Only the timer goes; a stored recovery stays for the return of the network.
    cancelTimer()
    const previous = descriptorToRetry()
    const player = core.player.getSnapshot()
    if (player.state === 'failed' && isNetworkFailure(player)) wait({ kind: 'player' })
    else if (previous) wait({ kind: 'descriptor', previous })
    core.publish()
  }

  function descriptorToRetry() {
    const { descriptorState } = state
    const item = activeContentItem(state)
    const hasFailed = descriptorState.status === 'unavailable' && descriptorState.reasonCode === 'refresh_network_error'
    if (!hasFailed || !item) return undefined
    // A descriptor that replaced the feed's goes first. With neither, nothing is left to retry.
    return core.refresh.descriptors.get(item.feedItemId) ?? item.previewPlayback
  }

  function isPlayerWaiting(): boolean {
    // The running refresh will bring its own answer; reloading the player would compete with it.
    if (state.descriptorState.status === 'refreshing') return false
    const { state: playerState } = core.player.getSnapshot()
    if (['idle', 'failed', 'preparing', 'buffering'].includes(playerState)) return true
    // One that the phone has paused, as when earphones are pulled out, waits for its viewer.
    return playerState === 'ready' && state.playbackRequested && !state.seekGestureActive
  }

  return {
    get disconnectSequence() {
      return disconnectSequence
    },
    allowAnotherTry: () => void (hasTriedPlayer = false),
    clear,
    wait,
    attempt,
    takeFailure,
    setNetwork,
  }
}
