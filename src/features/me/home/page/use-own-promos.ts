/*
 * Joins the account's promo videos with the productions still in the making, and offers the
 * actions on both. The video list comes from `works`, the productions from `usePromoProductions`,
 * and `mergePromoProductions` makes one consistent pair out of them. How much is loaded depends on
 * the visible tab, on the account and on whether the page is shown. Subscriptions end with the
 * scope in which this is called.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { coverReplacementCandidates } from '@/features/consume/detail/detail-prefetch'
import { novelPromoRoute } from '@/features/consume/detail/work-routes'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import { promoShareCenterUrl } from '@/features/create/works/promo-list'
import { onWorkListsChanged } from '@/features/create/works/work-lists-changed'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { mergePromoProductions } from '@/features/promo/creations/creations-state'
import type { PromoProductionRow } from '@/features/promo/creations/production-row'
import { usePromoProductions } from '@/features/promo/creations/use-promo-productions'
import { usePromoSharing } from '@/features/promo/results/use-promo-sharing'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import type { MineWorks } from './use-mine-works'

/** One's promo videos, those that are still being made, and the way from a story to its video. */
export function useOwnPromos(works: MineWorks) {
  const { accountKey, isVisible, view, worksTab } = works

  // The extent of what is needed now: nothing while the page is hidden or nobody is signed in, the
  // active productions beside the stories, and all of them on the promo tab. It is passed as a
  // function, so it can be asked again after each change.
  function wanted(): 'active' | 'all' | 'none' {
    if (!isVisible.value || !accountKey.value) return 'none'
    if (worksTab.value === 'novels') return 'active'
    return worksTab.value === 'promos' ? 'all' : 'none'
  }

  const productions = usePromoProductions({
    wanted,
    origin: 'mine',
    async loadAssets({ force }) {
      const promos = await works.read('promos', force)
      // `read` also gives undefined when the account has changed meanwhile, and that is reported
      // as a failure just like missing data. The list is copied, so reordering the result can't
      // disturb the cache's own array.
      if (promos?.data) return { ok: true, data: [...promos.data] }
      return { ok: false, message: '宣发视频暂时无法读取，请重试' }
    },
  })
  const { state, selection } = productions
  const sharing = usePromoSharing()
  // An open share card belongs to the account and the page that it was opened on, so it closes
  // when either changes.
  watch([accountKey, isVisible], sharing.close)

  // The subscription begins right away. What `onWorkListsChanged` returns is the function that
  // ends it, and that is left to the scope.
  onScopeDispose(onWorkListsChanged((kinds) => void (kinds.includes('promos') && productions.load())))
  // Its video isn't among the others yet. On their own tab they are read with the productions.
  watch(
    () => selection.row.value?.progress?.stage === 'delivered' && wanted() === 'active',
    (isNews) => void (isNews && works.read('promos', true)),
  )

  // Both computed lists below read this one merge, so they can't disagree about whether an item is
  // still a production or already a video.
  const merged = computed(() => mergePromoProductions(state.value, view.value.promoWorks ?? []))

  const open = (video: PromoVideoListItem, play = false): void => void openPage(promoShareCenterUrl(video, { play }))

  return {
    selection,
    sharing,
    load: productions.load,
    /** The videos, without those whose production is still listed. */
    videos: computed(() => merged.value.assets.items),
    productions: computed(() => merged.value.productions),
    /** A production has the cover of its story. */
    productionCovers: computed(() => {
      // Until the stories have been read, the map is empty and every production gets an empty
      // string as its cover.
      const covers = new Map(view.value.novelWorks?.map(({ assetId, coverUrl }) => [assetId, coverUrl]))
      return Object.fromEntries(merged.value.productions.items.map(({ id, workId }) => [id, covers.get(workId) ?? '']))
    }),
    entries: productions.entries,
    pendingWorkId: productions.pendingWorkId,
    coverAlternates: computed(() => {
      const { value: card } = sharing.card
      const shared = view.value.promoWorks?.find(({ releaseId }) => releaseId === card?.releaseId)
      return coverReplacementCandidates(card, shared)
    }),

    open,
    play(video: PromoVideoListItem): void {
      // Only a video that is ready opens with `play` set. The others stay on this page with a
      // message.
      if (video.vodState === 'ready') open(video, true)
      else showToast({ text: '视频暂不可播放，请稍后重试' })
    },
    share(video: PromoVideoListItem): void {
      // Sharing needs a published video with a release id. Any other video opens its own page
      // instead, so the button still does something.
      if (video.published && video.releaseId) void sharing.share(video.releaseId, () => open(video))
      else open(video)
    },
    openProduction(row: PromoProductionRow): void {
      // A production that can't be continued may still have a finished video, and then it is
      // resumed as well.
      if (row.canContinue || row.finalAssetId) productions.resume(row)
      // This row leads nowhere. A tap tells its state.
      else showToast({ text: row.statusLabel })
    },
    /** Begins a story's video, or goes on with the one that there is. */
    openForStory(story: MineStoryItem): void {
      // The callback holds the way to the story's promo page. It builds the route only when it
      // runs, and it says so if the story has none.
      void productions.openEntry(story.assetId, () => {
        const route = novelPromoRoute(story)
        if (route) void openPage(route)
        else showToast({ text: '作品信息暂不可用' })
      })
    },
  }
}
