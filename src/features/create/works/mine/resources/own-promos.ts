/*
 * Reads the promo videos of the account and tells from review and video state whether one is still
 * on its way. One decoder serves both the server's answer and the kept copy.
 */
import { promoReviewOf, promoVodOf, readPromoReviewStatus } from '../../promo-states'
import { decodePromoVideoList, type PromoVideoListItem } from '../../work-lists'
import { findWork, readStatus, type MineWorkResource } from './mine-resource'

export const ownPromos: MineWorkResource<PromoVideoListItem[]> = {
  async load({ read, accountId }) {
    const promos = decodePromoVideoList(await read('/api/v1/promo-videos'), accountId)
    if (!promos.ok) throw new Error(promos.message)
    return promos.data
  },
  isUnderWay: ({ reviewStatus, vodState }) =>
    promoReviewOf(reviewStatus).phase === 'under-way' || promoVodOf(vodState).isUnderWay,
  async hasMovedOn(promos, id, server) {
    const promo = findWork(promos, id)
    if (!promo) return false
    const { reviewStatus, vodState } = await readStatus(server, `/api/v1/promo-videos/${encodeURIComponent(id)}`)
    // The review status goes through `readPromoReviewStatus` before the comparison, while
    // `vodState` is compared as the server sends it.
    return readPromoReviewStatus(reviewStatus) !== promo.reviewStatus || vodState !== promo.vodState
  },
  // The kept copy is a bare array; the decoder takes the list under `items`.
  canShowCopy: (copy, accountId) => decodePromoVideoList({ items: copy }, accountId).ok,
}
