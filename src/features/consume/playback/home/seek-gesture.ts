/*
 * Pauses the player while the progress bar is dragged, and seeks and resumes on release. begin
 * sets the shared seekGestureActive flag, move acts only while it is set, and end clears it before
 * it either seeks at once or stores the target as the place to resume from.
 */
import { canSeekNow } from './home-playback-rules'
import type { StateOf } from './home-playback-state'
import type { HomePlaybackCore } from './home-playback-types'

/** A finger on the progress bar. A target that the player can't take yet waits until it can. */
export function createSeekGesture(core: HomePlaybackCore, state: StateOf<'gesture'>) {
  const { player, place } = core
  let playsAfterwards = false

  function begin(): boolean {
    if (state.isDisposed || !state.isVisible || !state.activeFeedItemId) return false
    // A repeated begin must not go further: the player is paused by now, and playsAfterwards would
    // be overwritten with false.
    if (state.seekGestureActive) return true
    const snapshot = player.getSnapshot()
    if (!canSeekNow(state, snapshot)) return false
    state.seekGestureActive = true
    // A video that has ended counts as playing, so dragging back from its end lets it run on.
    playsAfterwards = state.playbackRequested && ['playing', 'buffering', 'ended'].includes(snapshot.state)
    if (playsAfterwards) player.pause()
    core.publish()
    return true
  }

  /** The picture follows the finger. */
  function move(positionSeconds: number): boolean {
    return state.seekGestureActive && !state.isDisposed && place.seek(positionSeconds)
  }

  function end(targetSeconds?: number): void {
    if (!state.seekGestureActive) return
    // Worked out before drop, which resets playsAfterwards.
    const plays = playsAfterwards && state.isVisible && !state.isDisposed
    drop()
    if (mustWait()) return keepForLater(targetSeconds)
    if (targetSeconds !== undefined && !place.seek(targetSeconds, plays)) return keepForLater(targetSeconds)
    if (targetSeconds === undefined && plays) player.play()
    core.publish()
  }

  function drop(): void {
    state.seekGestureActive = false
    playsAfterwards = false
  }

  function mustWait(): boolean {
    const { pendingRecovery, descriptorState, pendingSeekSeconds } = state
    return pendingRecovery !== null || descriptorState.status === 'refreshing' || pendingSeekSeconds !== null
  }

  function keepForLater(targetSeconds: number | undefined): void {
    // NaN, infinite and negative targets aren't stored; 0 is a valid one.
    if (targetSeconds !== undefined && Number.isFinite(targetSeconds) && targetSeconds >= 0) {
      place.resumeAt({ ...place.current(), positionSeconds: targetSeconds })
    }
    if (core.recovery.attempt() || place.applyPendingSeek(player.getSnapshot())) return
    core.publish()
  }

  return { begin, move, end, drop }
}
