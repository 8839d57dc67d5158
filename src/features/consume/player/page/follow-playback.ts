/*
 * Passes player snapshots on to counting, analytics, progress, neighbours and switching, in a
 * fixed order. It compares the state with the one before to find the moment of a pause or an end,
 * and does the work that waits for the first frame.
 */
import { watch } from 'vue'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import type { EpisodePlaybackSnapshot } from '../../playback/episode/episode-playback-types'
import type { EpisodeAnalytics } from './episode-analytics'
import type { EpisodeNeighbours } from './episode-neighbours'
import type { createEpisodeSwitching } from './episode-switching'
import type { PlayerPageCore } from './player-page-core'
import type { ProgressTracking } from './progress-tracking'
import type { useViewingCount } from './viewing-count'

interface FollowingParts {
  viewing: ReturnType<typeof useViewingCount>
  analytics: EpisodeAnalytics
  progress: ProgressTracking
  neighbours: EpisodeNeighbours
  switching: ReturnType<typeof createEpisodeSwitching>
}

/** Lets the modules of the page know what the player tells. */
export function useFollowedPlayback(core: PlayerPageCore, parts: FollowingParts): void {
  const { view, memory, playback } = core
  const { viewing, analytics, progress, neighbours, switching } = parts
  // Starts from the present state, so a player that has already ended doesn't count as having just
  // ended.
  let lastState = playback.snapshot.value.player.state

  /** An end comes last: the next episode takes the place of the one that all the others speak of. */
  function follow(snapshot: EpisodePlaybackSnapshot): void {
    const { player } = snapshot
    const hasJustEnded = player.state === 'ended' && lastState !== 'ended'
    const hasJustPaused = player.state === 'paused' && lastState !== 'paused'
    lastState = player.state
    viewing.count()
    analytics.synchronize()
    progress.observe(player, hasJustEnded)
    if (player.firstFrameObserved) takeFirstFrame()
    // Playing again after the end withdraws the waiting next episode. This stands before
    // takeEnd(), which sets a new one.
    if (player.state !== 'ended') memory.nextEpisodeId = null
    neighbours.observe(snapshot, hasJustPaused)
    if (hasJustEnded) switching.takeEnd()
  }

  function takeFirstFrame(): void {
    const { releaseId, episodeId, resume, isDanmakuBound } = memory
    const isResumed = resume?.releaseId === releaseId && resume.episodeId === episodeId
    // The resume point is kept until a frame of that very episode was seen without a block, so a
    // load cut short can still use it.
    if (isResumed && !minorModeViewingBlock.value) memory.resume = null
    // First frames are reported with many snapshots; the flag keeps the binding to one until it is
    // cleared elsewhere.
    if (isDanmakuBound || minorModeEnabled.value || !releaseId || !episodeId) return
    memory.isDanmakuBound = true
    core.danmaku.bind(releaseId, episodeId)
  }

  // Runs within the change itself. With Vue's default timing, several changes in one tick would
  // merge, and a short pause or end could be missed.
  watch(playback.snapshot, follow, { flush: 'sync' })
  watch([view.isVisible, minorModeViewingBlock, playback.visibleFrameGeneration], analytics.synchronize, {
    flush: 'sync',
  })
}
