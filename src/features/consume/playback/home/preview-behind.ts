import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { HomePlaybackCore } from './home-playback-types'

/** Time to see a danmaku that was sent behind the end, and what follows, or to reach the page that a sheet has led to. */
const LAST_SECONDS = 5

/** A preview behind what lies over it: it may end behind a sheet, and stands still behind what hides the whole page. */
export function createPreviewBehind(core: HomePlaybackCore) {
  const { state, player } = core
  let isEndHeld = false
  let isHidden = false

  /** What has ended behind a sheet is still wanted. */
  function releaseEnd(): boolean {
    if (isEndHeld) core.activation.setRequested(true)
    return isEndHeld
  }

  return {
    takeSnapshot(snapshot: PlayerSnapshot): void {
      if (snapshot.state !== 'ended') isEndHeld = false
      // It may only have come by now.
      if (isHidden && snapshot.state === 'playing') player.pause()
    },
    holdEnd(): void {
      isEndHeld = true
      core.activation.setRequested(false)
      core.publish()
    },
    releaseEnd,
    /** Its last seconds come again, and then all goes on as if nothing had lain over it. What has failed is tried again. */
    goOnAfterEnd(): void {
      if (releaseEnd()) player.seek(Math.max(0, state.player.durationSeconds - LAST_SECONDS), true)
      if (state.isVisible && state.canRetry)
        core.activation.activateAt(state.activeIndex, state.playbackRequested, core.place.current())
    },
    /** A hidden preview goes on where it was. */
    setHidden(isNowHidden: boolean): void {
      isHidden = isNowHidden
      if (isHidden) player.pause()
      else if (state.playbackRequested && state.pendingSeekSeconds === null && state.player.state !== 'ended')
        player.play()
    },
  }
}
