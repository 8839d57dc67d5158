/*
 * Moves the page from one episode to another and holds back the automatic move while something
 * covers the player. All ways meet in switchEpisode(), which settles the old episode, replaces the
 * model and then starts the load. The end of an episode only notes a candidate in
 * memory.nextEpisodeId; tryAutoAdvance() uses it up, now or on a later call.
 */
import { episodeDescriptorSource } from '../../playback/episode/episode-descriptor-source'
import type { EpisodeAnalytics } from './episode-analytics'
import type { EpisodeNeighbours } from './episode-neighbours'
import type { PlayerPageCore } from './player-page-core'
import type { ProgressTracking } from './progress-tracking'

interface SwitchingParts {
  analytics: EpisodeAnalytics
  neighbours: EpisodeNeighbours
  progress: ProgressTracking
}

/** The ways from one episode to another: a swipe, the selector, and the end of an episode. */
export function createEpisodeSwitching(core: PlayerPageCore, { analytics, neighbours, progress }: SwitchingParts) {
  const { view, memory, playback, danmaku } = core

  function switchEpisode(releaseId: string, episodeId: string, way: 'swipe' | 'selector' | 'ended'): void {
    const model = view.model.value
    const from = model?.episodeIds.indexOf(model.episodeId) ?? -1
    const to = model?.episodeIds.indexOf(episodeId) ?? -1
    // Ids outside the list and the episode already shown are ignored, so nothing is finished or
    // loaded twice.
    if (!model || model.releaseId !== releaseId || to < 0 || episodeId === model.episodeId) return
    const isNeighbour = Math.abs(to - from) === 1
    // A jump leaves the prepared neighbours useless. A step of one keeps them, since the target
    // may be the prepared episode.
    if (!isNeighbour) neighbours.reset()
    // Has to come before the load, while the snapshot and memory still describe the episode being
    // left.
    if (way === 'swipe' && isNeighbour) rememberDeparture()
    if (way === 'swipe') neighbours.move(from, to, model.episodeIds.length)
    else neighbours.forgetDirection()
    analytics.finish(way === 'ended' ? 'ended' : 'swipe')
    // The episode number counts from 1: index 4 gives episode 5.
    view.model.value = Object.freeze({ ...model, episodeId, episode: to + 1 })
    view.entryPicture.value = null
    memory.nextEpisodeId = null
    progress.dispose()
    void core.load(releaseId, episodeId, { continuePlayback: way === 'ended' })
  }

  /** Swiping back then finds the episode as it was. */
  function rememberDeparture(): void {
    const { descriptorState, player } = playback.snapshot.value
    const isFine =
      neighbours.isAllowed() && player.firstFrameObserved && !player.failureCode && memory.lease.isCurrent()
    if (!isFine || descriptorState.status !== 'available') return
    const { descriptor } = descriptorState
    // The descriptor must be for the whole episode and for the one in memory, or swiping back
    // would find the wrong thing.
    if (descriptor.purpose !== 'full_episode' || descriptor.episodeId !== memory.episodeId) return
    episodeDescriptorSource.rememberDeparture(memory.releaseId, descriptor)
  }

  const isCovered = (): boolean =>
    core.isLandscape() ||
    view.isShareOpen.value ||
    view.isCommentsOpen.value ||
    view.isSelectorOpen.value ||
    danmaku.state.value.composerOpen

  function tryAutoAdvance(): void {
    const { nextEpisodeId } = memory
    if (!nextEpisodeId) return
    const model = view.model.value
    const isStillEnded = playback.isVisible() && playback.snapshot.value.player.state === 'ended'
    // The viewer has left or plays again, so the waiting move is given up.
    if (!model || !isStillEnded) return void (memory.nextEpisodeId = null)
    // The candidate is kept here, so that a later call can still go on once nothing covers the
    // player.
    if (isCovered()) return
    memory.nextEpisodeId = null
    switchEpisode(model.releaseId, nextEpisodeId, 'ended')
  }

  return {
    switchEpisode,
    tryAutoAdvance,
    takeEnd(): void {
      const { episodeIds = [], episodeId = '' } = view.model.value ?? {}
      const index = episodeIds.indexOf(episodeId)
      // Follows the order of the list whatever the swipe direction was. After the last episode
      // there is no id, which gives null.
      memory.nextEpisodeId = (playback.isVisible() && index >= 0 && episodeIds[index + 1]) || null
      tryAutoAdvance()
    },
    pick(episodeId: string): void {
      const model = view.model.value
      // A choice by hand, even of the same episode, cancels a waiting automatic move.
      memory.nextEpisodeId = null
      view.isSelectorOpen.value = false
      if (!model || episodeId === model.episodeId) return
      view.jumpTargetId.value = episodeId
      switchEpisode(model.releaseId, episodeId, 'selector')
    },
  }
}
