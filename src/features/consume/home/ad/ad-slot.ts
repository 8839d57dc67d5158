/*
 * Puts the ad's entry into the feed's list and measures where its card lies on the page.
 */
import { nextTick } from 'vue'
import { measureElement, type Box } from '@/platform/element-box'
import { pageElement, type PageRecord } from '@/platform/page-host'
import type { FeedAdItem } from '../../content/feed-item'
import type { PlaceAd } from '../feed/home-feed-core'
import { HOME_AD_SLOT_ID } from './home-ad-probe'

const AD_ITEM: FeedAdItem = {
  feedItemId: HOME_AD_SLOT_ID,
  originalIndex: 1,
  positionReason: 'local-single-ad-probe',
  contentOrdinal: 1,
  itemType: 'ad',
  releaseId: null,
  campaignId: 'home-ad-test-candidate',
  publicContentCard: null,
}

/**
 * `[a, b]` becomes `[a, ad, b]`, while an empty list stays empty, so the ad never stands alone.
 */
export const placeAfterFirstWork: PlaceAd = ([first, ...others]) => (first ? [first, AD_ITEM, ...others] : [])
export const placeNone: PlaceAd = (works) => works

/** The place of the ad's card on the page; null when there is no such card. */
export async function measureAdSlot(page: PageRecord): Promise<Box | null> {
  // Lets Vue render pending changes first, or a card just added could not be found.
  await nextTick()
  const root = pageElement(page)
  return root && measureElement(root, '[data-ad-slot]')
}
