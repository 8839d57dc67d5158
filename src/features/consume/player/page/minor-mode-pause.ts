import { watch } from 'vue'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import type { EpisodeNeighbours } from './episode-neighbours'
import { dropEntryVideo, keepPlace, type PlayerPageCore } from './player-page-core'

interface PauseParts {
  neighbours: EpisodeNeighbours
  heartbeat: { pause(): void }
}

/** Stops the player the moment minor mode says so, and goes on where it was once it may and somebody looks. */
export function useMinorModePause(core: PlayerPageCore, { neighbours, heartbeat }: PauseParts) {
  const { view, memory, playback } = core
  let isStopped = minorModeViewingBlock.value !== undefined

  watch(
    [minorModeViewingBlock, minorModeEnabled],
    ([block, isOn], [, wasOn]) => {
      if (block || isOn) {
        memory.pendingCommentId = ''
        core.closeComments()
      }
      if (block || isOn !== wasOn) stop()
      goOn()
    },
    { flush: 'sync' },
  )

  function goOn(): void {
    if (!isStopped || minorModeViewingBlock.value || !view.isVisible.value) return
    isStopped = false
    playback.setPageVisible(true)
    // A page that has just been opened waits for this answer and loads by itself.
    if (memory.releaseId) core.reload()
  }

  function stop(): void {
    isStopped = true
    keepPlace(core)
    memory.generation += 1
    memory.nextEpisodeId = null
    playback.pausePlayback()
    playback.clearSurface()
    playback.setPageVisible(false)
    heartbeat.pause()
    neighbours.reset()
    dropEntryVideo(view)
  }

  return { goOn }
}
