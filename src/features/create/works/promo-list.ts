import { withQuery } from '@/lib/query'

export const PROMO_REVIEW_STATUSES = ['draft', 'pending', 'approved', 'published', 'rejected'] as const
export type PromoReviewStatus = (typeof PROMO_REVIEW_STATUSES)[number] | 'unknown'

export interface PromoReview {
  reviewStatus: PromoReviewStatus
  finalCutState: 'confirmed' | 'unconfirmed' | 'unknown'
}

const REVIEW_LABELS: Readonly<Record<PromoReviewStatus, string>> = {
  draft: '未发布',
  pending: '审核中',
  approved: '待发布',
  published: '已发布',
  rejected: '审核未通过',
  unknown: '状态待确认',
}

export function promoVideoStatusLabel({ reviewStatus, finalCutState }: PromoReview): string {
  return reviewStatus === 'draft' && finalCutState === 'unconfirmed' ? '未完成' : REVIEW_LABELS[reviewStatus]
}

export function promoShareCenterUrl({ assetId }: { assetId: string }, options: { play?: boolean } = {}): string {
  return withQuery('/pages/trailer/promo-share-center', { assetId, play: options.play ? 1 : undefined })
}
