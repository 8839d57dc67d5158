import type { PlayerController } from '@/components/consume/player-controller'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { ResumeProgress, StateOf } from './home-playback-state'

export type PlaybackPlace = ReturnType<typeof createPlaybackPlace>

/** Where in the video its viewer is, also while the player can't say so: it is bound anew, or can't seek yet. */
export function createPlaybackPlace(state: StateOf<'place'>, player: PlayerController) {
  function current(): ResumeProgress {
    const { positionSeconds, durationSeconds } = player.getSnapshot()
    const { pendingSeekSeconds, resumeProgress } = state
    return {
      positionSeconds: pendingSeekSeconds ?? resumeProgress?.positionSeconds ?? positionSeconds,
      durationSeconds: durationSeconds || (resumeProgress?.durationSeconds ?? 0),
    }
  }

  /** The next player that can seek goes there. */
  function resumeAt(progress: ResumeProgress): void {
    state.resumeProgress = progress
    state.pendingSeekSeconds = progress.positionSeconds
  }

  /** The player shows its own place from here on. A seek that waits still waits. */
  function leaveToPlayer(): void {
    state.resumeProgress = null
  }

  return {
    current,
    resumeAt,
    leaveToPlayer,
    /** Before another address is bound. A drag that is under way counts as a place, also at the very start. */
    keep(): void {
      const progress = current()
      if (state.resumeProgress || progress.positionSeconds > 0 || state.seekGestureActive) resumeAt(progress)
    },
    forget(): void {
      state.resumeProgress = null
      state.pendingSeekSeconds = null
    },
    /** False when the player can't seek now. */
    seek(positionSeconds: number, playFromThere = false): boolean {
      if (!player.seek(positionSeconds, playFromThere)) return false
      leaveToPlayer()
      // A seek that waits for the finger to lift goes there, too.
      if (state.pendingSeekSeconds !== null) state.pendingSeekSeconds = positionSeconds
      return true
    },
    /** True when the player took the seek that waited; its own report follows. */
    applyPendingSeek(snapshot: PlayerSnapshot): boolean {
      const { pendingSeekSeconds, seekGestureActive, descriptorState } = state
      if (pendingSeekSeconds === null || seekGestureActive || descriptorState.status !== 'available') return false
      const isReady = snapshot.state === 'ready' || snapshot.state === 'playing'
      if (!isReady && !(snapshot.state === 'buffering' && snapshot.durationSeconds > 0)) return false
      state.pendingSeekSeconds = null
      return player.seek(pendingSeekSeconds, state.playbackRequested)
    },
  }
}
