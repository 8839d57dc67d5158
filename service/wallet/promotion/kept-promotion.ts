import type { KeptPayment } from '../payments'

/** How an order stands before it is paid. While nobody can show the work to more people, nothing is paid for it. */
export const UNPAID_PROMOTIONS = ['reserved', 'submitted', 'provider_unavailable'] as const
export type UnpaidPromotion = (typeof UNPAID_PROMOTIONS)[number]
export const isUnpaid = ({ state }: KeptPromotion): boolean => UNPAID_PROMOTIONS.some((one) => one === state)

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
  state: UnpaidPromotion | 'paid' | 'cancelled' | 'refunded'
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
