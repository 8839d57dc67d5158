import { promoVideoStatusLabel } from '@/features/create/works/promo-list'
import type { PromoReviewStatus } from '@/features/create/works/promo-list'
import type { PromoVodState } from '../../creations/promo-video'

interface OwnerFacts {
  reviewStatus: PromoReviewStatus
  reviewReason?: string | null
  vodState: PromoVodState
}

const REVIEW_TEXTS: Readonly<Record<PromoReviewStatus, string>> = {
  draft: '请先完善信息并申请发布。',
  pending: '已提交审核，通过且转码就绪后自动发布。',
  approved: '审核已通过，转码就绪后自动发布。',
  published: '',
  rejected: '审核未通过，请修改后重新申请。',
  unknown: '',
}

/** What the owner is told about the review, and about a video that can't be played yet. */
export function describeOwnerStatus({ reviewStatus, reviewReason, vodState }: OwnerFacts) {
  const processing: Partial<Record<PromoVodState, string>> = {
    uploaded: '转码中…',
    registered: '转码中…',
    transcoding: '转码中…',
    failed: '转码失败，可返回重试',
  }
  return {
    label: promoVideoStatusLabel({ reviewStatus, finalCutState: 'unknown' }),
    text: reviewReason ? `审核未通过：${reviewReason}` : REVIEW_TEXTS[reviewStatus],
    /** Leads to how far the video is. */
    processing: processing[vodState] ?? '',
  }
}
