import { withQuery } from '@/lib/query'
import { promoReviewOf, type PromoReviewStatus } from './promo-states'

export interface PromoReview {
  reviewStatus: PromoReviewStatus
  finalCutState: 'confirmed' | 'unconfirmed' | 'unknown'
}

export function promoVideoStatusLabel({ reviewStatus, finalCutState }: PromoReview): string {
  const { label, phase, offers } = promoReviewOf(reviewStatus)
  const isUnsent = phase === 'open' && offers === 'publishing'
  return isUnsent && finalCutState === 'unconfirmed' ? '未完成' : label
}

export function promoShareCenterUrl({ assetId }: { assetId: string }, options: { play?: boolean } = {}): string {
  return withQuery('/pages/trailer/promo-share-center', { assetId, play: options.play ? 1 : undefined })
}
