import { watch } from 'vue'
import { minorModeBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import type { EpisodeNeighbours } from './episode-neighbours'
import type { PlayerPageCore } from './player-page-core'

interface PauseParts {
  neighbours: EpisodeNeighbours
  heartbeat: { pause(): void }
}

/** Stops the player the moment minor mode says so, and goes on where it was once it may. */
export function useMinorModePause(core: PlayerPageCore, { neighbours, heartbeat }: PauseParts): void {
  const { view, memory, playback } = core

  watch(
    [minorModeBlock, minorModeEnabled],
    ([block, isOn], [wasBlocked, wasOn]) => {
      const isSwitched = isOn !== wasOn
      if (block || isOn) {
        memory.pendingCommentId = ''
        core.closeComments()
      }
      if (block || isSwitched) stop(block === 'round_limit')
      const mayGoOn = !block && (wasBlocked || isSwitched)
      if (!mayGoOn || !view.isVisible.value) return
      playback.setPageVisible(true)
      // A page that has just been opened waits for this answer and loads by itself.
      if (memory.releaseId) core.reload()
    },
    { flush: 'sync' },
  )

  function stop(keepsPosition: boolean): void {
    const { releaseId, episodeId } = memory
    const positionMs = Math.round(1000 * playback.snapshot.value.player.positionSeconds)
    if (keepsPosition && releaseId && episodeId && positionMs > 0) memory.resume = { releaseId, episodeId, positionMs }
    memory.generation += 1
    memory.nextEpisodeId = null
    playback.pausePlayback()
    playback.clearSurface()
    playback.setPageVisible(false)
    heartbeat.pause()
    neighbours.reset()
    view.entryVideo.value = null
  }
}
