/*
 * Passes on what plays to the parts that follow it from outside the feed. Each new playback
 * snapshot goes through `observe` at once, to the first-picture signal, the heartbeat and the
 * reward clock. Changes of the list, the stage or the app's visibility lead to `updatePreparer`,
 * which either updates the preparer or clears it.
 */
import { watch } from 'vue'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import type { startMinorModeHeartbeat } from '@/features/minor-mode/viewing-heartbeat'
import { watchRewardGrant, type WatchRewardSample } from '@/features/wallet/watch-reward/watch-reward-sample'
import { isAppVisible, onAppVisibility } from '@/platform/app-visibility'
import { tellFirstPicture } from '@/platform/first-picture'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import type { EpisodeHandoffPreparer } from './episode-handoff'
import type { HomeFeedCore } from './home-feed-core'
import type { createLateWatchReward } from './late-watch-reward'

interface ObserverParts {
  host: string
  heartbeat: ReturnType<typeof startMinorModeHeartbeat>
  rewardClock: ReturnType<typeof createLateWatchReward>
  preparer: EpisodeHandoffPreparer
}

/** Who else wants to know what plays: the limits of minor mode, the points for watching, the full player to come. */
export function useFeedObservers(core: HomeFeedCore, { host, heartbeat, rewardClock, preparer }: ObserverParts) {
  const { view, memory, playback } = core

  function observe(snapshot: HomePlaybackSnapshot): void {
    const { player, activeFeedItemId, seekGestureActive } = snapshot
    // While the viewer drags through the video, time counts neither for the heartbeat nor for the
    // reward.
    const isWatching = memory.isVisible && !seekGestureActive
    if (player.firstFrameObserved) tellFirstPicture()
    heartbeat.observe(
      player,
      `${activeFeedItemId}:${player.generation}`,
      isWatching && core.activeContentItem() !== undefined,
    )
    rewardClock.observe(rewardSampleOf(snapshot, isWatching))
  }

  function rewardSampleOf(snapshot: HomePlaybackSnapshot, isWatching: boolean): WatchRewardSample | null {
    const item = core.activeContentItem()
    if (minorModeEnabled.value || item?.publicContentCard.contentKind !== 'drama') return null
    // Snapshot and list can name different entries for a moment; a sample mixed from both would
    // credit one work with the playback of another.
    if (item.feedItemId !== snapshot.activeFeedItemId) return null
    const { descriptorState, player } = snapshot
    const episodeId = item.previewPlayback?.episodeId ?? null
    return watchRewardGrant({
      releaseId: item.releaseId,
      episodeId,
      purpose: 'home_preview',
      descriptorState,
      player,
      isWatching,
    })
  }

  function updatePreparer(): void {
    const isSeen = memory.isVisible && isAppVisible() && view.mode.value === 'ready'
    if (host !== 'app' || !isSeen || memory.networkType === 'none') return preparer.clear()
    preparer.update(core.activeContentItem(), playback.snapshot.value, playback.canPrepareAdjacent())
  }

  // With `sync` each new snapshot is seen as it is set. Vue's default flush would fold several
  // changes in one tick into a single call and skip those in between.
  watch(playback.snapshot, observe, { flush: 'sync' })
  watch([view.items, view.activeIndex, view.mode, playback.snapshot, playback.nextVideoCancel], updatePreparer)
  const stopVisibility = onAppVisibility(updatePreparer)

  // `dispose` ends the visibility subscription only; Vue stops the two watchers together with the
  // effect scope they were created in.
  return { updatePreparer, dispose: stopVisibility }
}
