import type { KeptPayment } from '../payments'

/** More viewers for a work, for money. */
export interface KeptPromotion {
  orderId: string
  orderNo: string
  ownerId: string
  /** The same key always means the same order. */
  key: string
  releaseId: string
  workTitle: string
  tier: PromotionTier
  createdAtMs: number
  state: 'reserved' | 'paid' | 'cancelled' | 'refunded'
  payment?: KeptPayment
  /** What became of a sample; nothing else is ever shown to real viewers. */
  lifecycle?: object
}

export interface PromotionTier {
  packageId: string
  exposureCommitment: number
  priceCnyMinor: number
  label: string
}

export const PROMOTION_TIERS: readonly PromotionTier[] = [
  { packageId: 'promotion-300', exposureCommitment: 300, priceCnyMinor: 900, label: '轻量助推' },
  { packageId: 'promotion-1000', exposureCommitment: 1000, priceCnyMinor: 2800, label: '标准助推' },
  { packageId: 'promotion-5000', exposureCommitment: 5000, priceCnyMinor: 12_800, label: '强力助推' },
]
