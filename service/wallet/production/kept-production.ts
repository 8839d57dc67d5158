import type { FundsScope, KeptPayment } from '../payments'

/** What was agreed on when a production was ordered. */
export interface ProductionOffer {
  packageId: string
  title: string
  edition: 'reader' | 'family'
  unit: 'episodes' | 'minutes'
  quantity: number
  recommendedQuantity: number
  unitPriceCnyMinor: number
  originalPriceCnyMinor: number
  priceCnyMinor: number
  wantDeductionMinor: number
  sponsorDeductionMinor: number
  pricingRevision: number
}

export interface ProducedStory {
  assetId: string
  versionId: string
  releaseId: string
  title: string
}

/** A story that its author lets professionals film. */
export interface KeptProduction {
  orderId: string
  orderNo: string
  ownerId: string
  /** The same key always means the same order. */
  key: string
  story: ProducedStory
  offer: ProductionOffer
  fundsScope: FundsScope
  createdAtMs: number
  /** "paid" goes on by itself; a sample stays as its `fate` says. */
  state: 'awaiting_payment' | 'paid' | 'cancelled'
  confirmedAtMs?: number
  fate?: 'paid' | 'accepted' | 'in_production' | 'delivered' | 'rejected' | 'refunded' | 'closed'
  payment?: KeptPayment
  lastReason?: string
}
