/*
 * Builds a fixed set of example orders for one sample person, one for each entry in the table of
 * states. An entry overrides parts of a common base order, and if it names a payment state it also
 * gets a payment over the price of its offer. The paid ones all carry a fate, so describing them
 * shows that fate and not a step reckoned from the clock.
 */
import { stories } from '../../catalogue/stories'
import { findSamplePerson } from '../../people'
import { orderNoOf } from '../finance'
import { samplePayment } from '../sample-payments'
import type { KeptProduction, ProductionOffer } from './kept-production'

const DAY_MS = 24 * 3_600_000

const offerOf = (isCovered: boolean): ProductionOffer => {
  const [quantity, unitPriceCnyMinor] = [10, 3000]
  const originalPriceCnyMinor = quantity * unitPriceCnyMinor
  const wantDeductionMinor = originalPriceCnyMinor / 20
  // The wants take 1500 off 30000. In a covered offer the sponsors bear the other 28500 and the
  // price is 0; otherwise 28500 remains to be paid.
  const sponsorDeductionMinor = isCovered ? originalPriceCnyMinor - wantDeductionMinor : 0
  return {
    packageId: 'production-standard',
    title: '标准定制',
    edition: 'reader',
    unit: 'episodes',
    pricingRevision: 1,
    quantity,
    recommendedQuantity: 8,
    unitPriceCnyMinor,
    originalPriceCnyMinor,
    wantDeductionMinor,
    sponsorDeductionMinor,
    priceCnyMinor: originalPriceCnyMinor - wantDeductionMinor - sponsorDeductionMinor,
  }
}

/** One in every state that an order can come to. */
const FATES: readonly [
  name: string,
  order: Partial<KeptProduction>,
  payment?: 'pending' | 'succeeded' | 'refunded' | 'chargeback',
][] = [
  ['awaiting', { state: 'awaiting_payment' }],
  ['covered', { state: 'awaiting_payment' }],
  ['confirming', { state: 'awaiting_payment' }, 'pending'],
  ['paid', { state: 'paid', fate: 'paid' }, 'succeeded'],
  ['accepted', { state: 'paid', fate: 'accepted' }, 'succeeded'],
  ['filming', { state: 'paid', fate: 'in_production' }, 'succeeded'],
  ['disputed', { state: 'paid', fate: 'in_production' }, 'chargeback'],
  ['delivered', { state: 'paid', fate: 'delivered' }, 'succeeded'],
  ['gift', { state: 'paid', fate: 'delivered' }],
  ['rejected', { state: 'paid', fate: 'rejected' }, 'refunded'],
  ['refunded', { state: 'paid', fate: 'refunded' }, 'refunded'],
  ['closed', { state: 'paid', fate: 'closed' }],
  ['cancelled', { state: 'cancelled', lastReason: 'buyer_cancelled' }],
]

const STORIES = stories.filter(({ owner }) => owner === 'linwan')

/** 林晚's. None of them holds up what she orders today. */
export function sampleProductions(): KeptProduction[] {
  const ownerId = findSamplePerson('linwan')?.userId ?? ''
  return FATES.map(([name, order, paymentState], index) => {
    const orderId = `production-${name}`
    // Each order is a day older than the one before it, from one day for the first to thirteen for
    // the last.
    const createdAtMs = Date.now() - (index + 1) * DAY_MS
    // The stories are used again in turn when there are fewer of them than orders.
    const { releaseId = '', title = '' } = STORIES[index % STORIES.length] ?? {}
    const offer = offerOf(name === 'covered' || name === 'gift')
    const payable = { ownerId, payableType: 'production_order', payableId: orderId } as const
    const money = {
      channel: index % 2 ? 'wechat' : 'alipay',
      fundsScope: 'real',
      amountMinor: offer.priceCnyMinor,
    } as const
    // The entry is spread last so that its state replaces the default 'paid'. Pending orders are
    // found by asset id, and these ids are made from the order id, which keeps the samples apart
    // from the orders for a real manuscript.
    return {
      orderId,
      ownerId,
      key: orderId,
      offer,
      createdAtMs,
      state: 'paid',
      fundsScope: 'real',
      orderNo: orderNoOf('PD', createdAtMs, index),
      story: { assetId: `asset-of-${orderId}`, versionId: `version-of-${orderId}`, releaseId, title },
      ...(paymentState && { payment: samplePayment({ ...payable, ...money }, createdAtMs, paymentState) }),
      ...order,
    }
  })
}
