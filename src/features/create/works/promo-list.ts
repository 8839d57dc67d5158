/*
 * Words a promo video's status and builds the link to its share page.
 */
import { withQuery } from '@/lib/query'
import { promoReviewOf, type PromoReviewStatus } from './promo-states'

export interface PromoReview {
  reviewStatus: PromoReviewStatus
  finalCutState: 'confirmed' | 'unconfirmed' | 'unknown'
}

export function promoVideoStatusLabel({ reviewStatus, finalCutState }: PromoReview): string {
  // Both conditions count: a draft with an 'unknown' final cut keeps the ordinary draft label, and
  // a pending video is never called unfinished.
  const isUnfinished = reviewStatus === 'draft' && finalCutState === 'unconfirmed'
  return isUnfinished ? '未完成' : promoReviewOf(reviewStatus).label
}

export function promoShareCenterUrl({ assetId }: { assetId: string }, options: { play?: boolean } = {}): string {
  return withQuery('/pages/trailer/promo-share-center', { assetId, play: options.play ? 1 : undefined })
}
