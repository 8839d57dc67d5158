/*
 * Passes the player's snapshot to the minor mode heartbeat and to the reward clock. The watch
 * below covers model, card and visibility only, so progress of the player counts only when the
 * caller runs `count`.
 */
import { watch } from 'vue'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { startMinorModeHeartbeat } from '@/features/minor-mode/viewing-heartbeat'
import { createWatchRewardClock } from '@/features/wallet/watch-reward/watch-reward-clock'
import { watchRewardGrant } from '@/features/wallet/watch-reward/watch-reward-sample'
import type { PlayerPageCore } from './player-page-core'

/** Counts the viewing time of minors, and the points that watching earns. `count` takes what the player has just told. */
export function useViewingCount({ view, memory, playback }: PlayerPageCore) {
  const heartbeat = startMinorModeHeartbeat(() => view.isVisible.value)
  const rewardClock = createWatchRewardClock()

  function count(): void {
    const { player, descriptorState, seekGestureActive } = playback.snapshot.value
    const { releaseId, episodeId } = memory
    const isWatching = view.isVisible.value && playback.isVisible() && !seekGestureActive
    // The key joins episode and player generation, as in `e1:2`, so the same episode under a new
    // generation has another key.
    heartbeat.observe(player, `${episodeId}:${player.generation}`, isWatching)
    const card = view.card.value
    const earns = !minorModeEnabled.value && card?.contentKind === 'drama'
    // Card and model are set one after the other and may briefly belong to different works; the
    // clock gets null meanwhile.
    const isSame = card?.releaseId === view.model.value?.releaseId
    const question = { releaseId, episodeId, purpose: 'full_episode', descriptorState, player, isWatching } as const
    rewardClock.observe(earns && isSame ? watchRewardGrant(question) : null)
  }

  // Sync runs `count` within each assignment, before the next one can hide the state in between.
  watch([view.model, view.card, view.isVisible], count, { flush: 'sync' })
  return { count, pause: heartbeat.pause }
}
