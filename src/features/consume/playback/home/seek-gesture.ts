import type { PlayerSnapshot } from '@/components/consume/player-types'
import { canSeekNow } from './home-playback-rules'
import type { HomePlaybackCore } from './home-playback-types'

/** A finger on the progress bar. A target that the player can't take yet waits until it can. */
export function createSeekGesture(core: HomePlaybackCore) {
  const { state, player } = core

  function begin(): boolean {
    if (state.isDisposed || !state.isVisible || !state.activeFeedItemId) return false
    if (state.seekGestureActive) return true
    const snapshot = player.getSnapshot()
    if (!canSeekNow(state, snapshot)) return false
    state.seekGestureActive = true
    state.resumeAfterSeek = state.playbackRequested && ['playing', 'buffering', 'ended'].includes(snapshot.state)
    if (state.resumeAfterSeek) player.pause()
    core.publish()
    return true
  }

  /** The picture follows the finger. */
  function move(positionSeconds: number): boolean {
    return state.seekGestureActive && !state.isDisposed && seek(positionSeconds, false)
  }

  /** From here on the player itself says where it is. */
  function seek(positionSeconds: number, playFromThere: boolean): boolean {
    const isAccepted = player.seek(positionSeconds, playFromThere)
    if (isAccepted) state.resumeProgress = null
    return isAccepted
  }

  function end(targetSeconds?: number): void {
    if (!state.seekGestureActive) return
    const resumes = state.resumeAfterSeek && state.isVisible && !state.isDisposed
    state.seekGestureActive = false
    state.resumeAfterSeek = false
    if (mustWait()) return keepForLater(targetSeconds)
    if (targetSeconds !== undefined && !seek(targetSeconds, resumes)) return keepForLater(targetSeconds)
    if (targetSeconds === undefined && resumes) player.play()
    core.publish()
  }

  function mustWait(): boolean {
    return (
      state.pendingRecovery !== null ||
      state.descriptorState.status === 'refreshing' ||
      state.pendingSeekSeconds !== null
    )
  }

  function keepForLater(targetSeconds: number | undefined): void {
    if (targetSeconds !== undefined && Number.isFinite(targetSeconds) && targetSeconds >= 0) {
      state.resumeProgress = { ...core.currentProgress(), positionSeconds: targetSeconds }
      state.pendingSeekSeconds = targetSeconds
    }
    if (core.recovery.attempt() || applyPendingSeek(player.getSnapshot())) return
    core.publish()
  }

  /** True when the player took the seek; its own report follows. */
  function applyPendingSeek(snapshot: PlayerSnapshot): boolean {
    const { pendingSeekSeconds, seekGestureActive, descriptorState } = state
    if (pendingSeekSeconds === null || seekGestureActive || descriptorState.status !== 'available') return false
    const isReady = snapshot.state === 'ready' || snapshot.state === 'playing'
    if (!isReady && !(snapshot.state === 'buffering' && snapshot.durationSeconds > 0)) return false
    state.pendingSeekSeconds = null
    return player.seek(pendingSeekSeconds, state.playbackRequested)
  }

  return { begin, move, end, applyPendingSeek }
}
