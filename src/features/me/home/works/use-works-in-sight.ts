/*
 * Turns the scroll position into a range of rows, and that range into covers to look for and ids
 * to report. Promo videos differ in height and are measured in the page, while the other tabs are
 * calculated from a fixed row height.
 */
import { computed, watch, type Ref } from 'vue'
import { keepUnchanged } from '@/lib/keep-unchanged'
import type { MinePaintAssets } from '../cards/paint-assets'
import type { Covered } from '../paint-keys'
import type { MineScroll } from '../use-mine-scroll'
import { worksOf, worksUnderReview, type MineWorksView } from './mine-works-view'
import { usePromoLayout } from './use-promo-layout'
import { useWorkCovers } from './use-work-covers'
import { measuredRows, NO_ROWS, rowsInWindow, type RowRange } from './visible-rows'

/** Follows which works are in sight: those near get their covers, and those under review are watched. */
export function useWorksInSight(options: {
  view: () => MineWorksView
  scroll: MineScroll
  /** Holds one element for each promo video. */
  promoList: Readonly<Ref<HTMLElement | null>>
  paint: MinePaintAssets
  onUnderReview(assetIds: string[]): void
}) {
  const { view, scroll, promoList, paint, onUnderReview } = options
  const isMeasured = (): boolean => view().isShown && view().tab === 'promos' && view().lists.promos.length > 0
  const promoLayout = usePromoLayout({
    list: promoList,
    works: () => (isMeasured() ? view().lists.promos : undefined),
    scroll,
  })

  function findRange(): RowRange {
    const { height, scale } = scroll.windowSize.value
    const scrollTop = scroll.scrollTop.value
    // Until the cards are measured nothing counts as in sight, rather than a guess from the fixed
    // height.
    if (isMeasured()) return promoLayout.value ? measuredRows(promoLayout.value, scrollTop, height) : NO_ROWS
    return rowsInWindow({
      tab: view().tab,
      scrollTop,
      scale,
      surfaceTop: scroll.surfaceTop.value,
      windowHeight: height,
    })
  }
  // findRange makes a new object at each scroll step, so it is compared with the one before.
  const range = computed<RowRange>((before) => keepUnchanged(before, findRange()))

  const videos = computed(() => new Map(view().lists.dramas.map((video) => [video.assetId, video])))
  const near = computed<readonly Covered[]>(() => {
    if (!view().isShown || (isMeasured() && !promoLayout.value)) return []
    // One row more on each side, so that a cover is asked for before its card scrolls in.
    const rows = worksOf(view()).slice(Math.max(0, range.value.start - 1), range.value.end + 1)
    // A premiere has no assetId. Its video stands in for it, and without one it is left out.
    return rows.flatMap((work) => ('assetId' in work ? work : (videos.value.get(work.dramaId ?? '') ?? [])))
  })

  const underReview = computed<string[]>((before) => {
    const { start, end } = range.value
    // A hidden list reports no ids, which ends the watching.
    return keepUnchanged(before, view().isShown ? worksUnderReview(view().tab, view().lists, start, end) : [])
  })
  watch(underReview, onUnderReview, { immediate: true })

  return {
    range,
    videoOf: (id?: string) => videos.value.get(id ?? ''),
    coverOf: useWorkCovers(() => near.value, paint),
  }
}
