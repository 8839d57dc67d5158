import { promoVideoStatusLabel } from '@/features/create/works/promo-list'
import {
  promoReviewOf,
  promoVodOf,
  type PromoReviewStatus,
  type PromoVodState,
} from '@/features/create/works/promo-states'

interface OwnerFacts {
  reviewStatus: PromoReviewStatus
  reviewReason?: string | null
  vodState: PromoVodState
}

/** What the owner is told about the review, and about a video that can't be played yet. */
export function describeOwnerStatus({ reviewStatus, reviewReason, vodState }: OwnerFacts) {
  const { advice, phase } = promoReviewOf(reviewStatus)
  return {
    label: promoVideoStatusLabel({ reviewStatus, finalCutState: 'unknown' }),
    text: reviewReason ? `审核未通过：${reviewReason}` : advice,
    canCast: phase === 'published',
    /** Leads to how far the video is. */
    processing: vodState === 'failed' ? '转码失败，可返回重试' : promoVodOf(vodState).processing,
  }
}
