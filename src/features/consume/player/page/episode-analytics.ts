/*
 * Turns the state of the player page into calls on the playback analytics. A load takes the start
 * time and names the episode it expects; synchronizing then hands over the present state, as often
 * as it is called, until the viewing is finished. The expected episode and the handoff from the
 * feed lie in the page's memory, which the loading code uses too.
 */
import { minorModeViewingBlock } from '@/features/minor-mode/minor-mode-state'
import type { EndReason } from '../../playback/analytics/analytics-snapshot'
import { createPlaybackAnalytics } from '../../playback/analytics/playback-analytics'
import type { PlayerPageCore } from './player-page-core'

export type EpisodeAnalytics = ReturnType<typeof createEpisodeAnalytics>

/** Records how each episode is watched, and which viewing in the feed led to it. */
export function createEpisodeAnalytics({ view, memory, playback }: PlayerPageCore) {
  const analytics = createPlaybackAnalytics('episode')

  function originHomeSessionId(releaseId: string, episodeId: string): string | null {
    const { homeHandoff } = memory
    if (!homeHandoff?.isCurrent() || homeHandoff.releaseId !== releaseId) return null
    // A handoff that names no episode fits any episode of its release.
    return !homeHandoff.episodeId || homeHandoff.episodeId === episodeId ? homeHandoff.sessionId : null
  }

  return {
    /** The time of a load that the viewer is looking at. */
    startTime: () => (view.isVisible.value && playback.isVisible() ? analytics.activationTime() : null),

    expect(releaseId: string, episodeId: string, startedAt: ReturnType<typeof analytics.activationTime> | null): void {
      const { activation } = memory
      // Expecting the same episode again keeps the media id and start time already noted.
      if (activation?.releaseId === releaseId && activation.episodeId === episodeId) return
      memory.activation = { releaseId, episodeId, mediaId: null, startedAt }
    },

    synchronize(): void {
      const { activation } = memory
      const { player, descriptorState, eligibility, seekGestureActive, playbackRequested } = playback.snapshot.value
      const isActive =
        view.isReady.value && view.isVisible.value && playback.isVisible() && !minorModeViewingBlock.value
      // This suspends the viewing without finishing it: the activation stays in memory for a later
      // call.
      if (!activation || !isActive || eligibility.capability !== 'full-player') return analytics.suspend()
      const { releaseId, episodeId, mediaId, startedAt } = activation
      analytics.activate({
        releaseId,
        episodeId,
        mediaId,
        startedAt,
        originHomeSessionId: originHomeSessionId(releaseId, episodeId),
      })
      // The start time and the handoff count once. They are cleared after the call that passes
      // them on, so later calls give null for both.
      activation.startedAt = null
      memory.homeHandoff = null
      // Being offline is not recorded as a failure.
      if (descriptorState.status === 'unavailable' && eligibility.network !== 'offline') analytics.markFailed()
      const frameGeneration = playback.visibleFrameGeneration.value
      // A frame counts only for the player's present generation: one seen in generation 4 says
      // nothing once the player is at 5.
      const firstFrameObserved = frameGeneration > 0 && frameGeneration === player.generation
      // The player may still report playing after the request to play has been withdrawn; that
      // counts as held, like a finger on the seek bar.
      const isHeld = seekGestureActive || (player.state === 'playing' && !playbackRequested)
      analytics.observe({ ...player, firstFrameObserved }, true, isHeld)
    },

    /** The viewer goes on to another episode. */
    finish(reason: EndReason): void {
      analytics.finish(reason)
      memory.activation = null
      memory.homeHandoff = null
    },
    dispose: analytics.dispose,
  }
}
