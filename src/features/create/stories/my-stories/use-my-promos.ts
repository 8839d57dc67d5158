/*
 * Shows the promo videos and their running productions as one list, and turns taps on it into page
 * changes, sharing or a short notice. The state of both comes from usePromoProductions; the list
 * and the cover alternates are computed from it, so nothing is copied here that could fall behind.
 * Only the refresh flag and its runner are kept here. Both are reset, and sharing is closed,
 * whenever the wanted selection changes.
 */
import { computed, shallowRef, watch } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { useDefaultNickname } from '@/features/account/default-nickname'
import { coverReplacementCandidates } from '@/features/consume/detail/detail-prefetch'
import { promoCreationRouteWithKey } from '@/features/consume/detail/work-routes'
import { mergePromoProductions } from '@/features/promo/creations/creations-state'
import type { StoryPromoAction } from '@/features/promo/creations/list/promo-video-actions'
import type { PromoProductionRow } from '@/features/promo/creations/production-row'
import { usePromoProductions } from '@/features/promo/creations/use-promo-productions'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { getPageCache } from '@/platform/page-cache'
import { productionSourceVersionIdOf } from '../../works/production-source'
import { promoShareCenterUrl } from '../../works/promo-list'
import type { PromoVideoListItem } from '../../works/work-lists'
import { loadPromoVideoList } from '../../works/works-loaders'
import type { InboxStory } from '../inbox/story-inbox-records'
import { usePromoSharing } from '@/features/promo/results/use-promo-sharing'

/** The promo videos of somebody's stories, and the way from a story to its video. Call it in the page's setup. */
export function useMyPromos(wanted: () => 'active' | 'all' | 'none') {
  const account = getAccountState()
  const promos = usePromoProductions({
    wanted,
    loadAssets: ({ force, paint }) =>
      loadPromoVideoList({
        client: getConsumerApiClient(),
        pageCache: getPageCache(),
        paint,
        forceRefresh: force,
        // Passed as functions, so that the loader can read the account and session as they are
        // during a load, not as they were at setup.
        getAccountId: () => account.getAccountId(),
        getSessionScope: () => String(account.getSessionGeneration()),
      }),
  })
  const { state, load, selection, openEntry } = promos
  const sharing = usePromoSharing()
  const isRefreshing = shallowRef(false)
  const pulls = createLatestRequestRunner()

  watch(wanted, () => {
    sharing.close()
    pulls.abort()
    // refresh() clears the flag only for a run that is still current, so a pull given up here
    // could otherwise leave it set.
    isRefreshing.value = false
  })

  const openVideo = (video: PromoVideoListItem, isPlaying = false): void =>
    void openPage(promoShareCenterUrl(video, { play: isPlaying }))

  return {
    selection,
    sharing,
    isRefreshing,
    authorName: useDefaultNickname(),
    entries: promos.entries,
    pendingWorkId: promos.pendingWorkId,
    list: computed(() => mergePromoProductions(state.value)),
    /** The cover that the list shows of the video that is shared. */
    coverAlternates: computed(() => {
      const { value: card } = sharing.card
      const shared = state.value.assets.items.find(({ releaseId }) => releaseId === card?.releaseId)
      return coverReplacementCandidates(card, shared)
    }),
    async refresh(): Promise<void> {
      isRefreshing.value = true
      // With two pulls at once, the first comes back as no longer current and leaves the flag on;
      // the second, still current, turns it off.
      const { current } = await pulls.run(() => load(true))
      if (current) isRefreshing.value = false
    },
    /** Begins a video, or goes on with the one that there is. */
    openPromo(story: InboxStory): void {
      void openEntry(story.assetId, () => {
        // The route needs a version as well as the story's asset. A story that yields no version
        // id opens nothing.
        const versionId = productionSourceVersionIdOf(story)
        if (versionId) void openPage(promoCreationRouteWithKey({ workId: story.assetId, versionId, origin: 'create' }))
      })
    },
    openProduction(row: PromoProductionRow): void {
      if (row.canContinue || row.finalAssetId) promos.resume(row)
      // This row leads nowhere. A tap tells its state.
      else showToast({ text: row.statusLabel })
    },
    openVideo,
    play(video: PromoVideoListItem): void {
      // Any state but 'ready' ends in the notice, so the share centre is never asked to play a
      // video that isn't there yet.
      if (video.vodState === 'ready') openVideo(video, true)
      else showToast({ text: '视频暂不可播放，请稍后重试' })
    },
    act({ assetId, releaseId }: PromoVideoListItem, { kind }: StoryPromoAction): void {
      // Publishing goes by the asset, sharing by the release. An item without a releaseId can't be
      // shared, and the tap does nothing.
      if (kind === 'publish') void openPage('/pages/trailer/trailer-share', { assetId })
      else if (kind === 'share' && releaseId) void sharing.share(releaseId)
    },
  }
}
