/*
 * Builds 26 promotion orders for one sample person, newest first. FATES gives the first seven
 * orders a story each, and the rest are plain paid ones. The index decides an order's id, age,
 * tier and channel, samplePayment adds a payment where the fate names a state for it, and the
 * fate's own fields go over the result last, so they win over the default state.
 */
import { findSamplePerson } from '../../people'
import { orderNoOf } from '../finance'
import type { KeptPayment } from '../payments'
import { samplePayment } from '../sample-payments'
import { PROMOTION_TIERS, type KeptPromotion } from './kept-promotion'

const DAY_MS = 24 * 3_600_000

/**
 * Without a refund the payment is paid and refundedMinor is null; with one, the payment turns to
 * refunded and the amount is 900.
 */
const lifecycleOf = (displayState: string, state: string, refund = 'none') => ({
  version: 1,
  displayState,
  payment: { kind: 'cash', state: refund === 'none' ? 'paid' : 'refunded', fundsScope: 'real' },
  fulfillment: { state, mode: 'real', confirmation: 'confirmed', externalExposureStarted: true, simulation: null },
  refund: { state: refund, hasRefund: refund !== 'none', refundedMinor: refund === 'none' ? null : 900 },
})

/**
 * The third item is the state of the payment. Waiting and cancelled leave it out, so those orders
 * carry no payment.
 */
const FATES: readonly [name: string, order: Partial<KeptPromotion>, payment?: KeptPayment['state']][] = [
  ['waiting', { state: 'reserved' }],
  ['simulated', { state: 'paid' }, 'succeeded'],
  ['running', { state: 'paid', lifecycle: lifecycleOf('boosting', 'running') }, 'succeeded'],
  ['completed', { state: 'paid', lifecycle: lifecycleOf('completed', 'completed') }, 'succeeded'],
  ['broken', { state: 'paid', lifecycle: lifecycleOf('boost_failed', 'failed') }, 'succeeded'],
  ['refunded', { state: 'refunded', lifecycle: lifecycleOf('closed', 'failed', 'refunded') }, 'refunded'],
  ['cancelled', { state: 'cancelled' }],
]
/** Enough for more than one page. */
const COUNT = 26

export function samplePromotions(): KeptPromotion[] {
  const ownerId = findSamplePerson('linwan')?.userId ?? ''
  return Array.from({ length: COUNT }, (_order, index) => {
    const [name, order, paymentState] = FATES[index] ?? ['old', { state: 'paid' } as const, 'succeeded' as const]
    // Index 7 is past the last fate and becomes promotion-old-7; without the suffix all the old
    // orders would share one id.
    const orderId = `promotion-${name}${index < FATES.length ? '' : `-${index}`}`
    // Index 0 is 1 day old, index 1 is 3 days old, index 25 is 51.
    const createdAtMs = Date.now() - (2 * index + 1) * DAY_MS
    const tier = PROMOTION_TIERS[index % PROMOTION_TIERS.length] ?? PROMOTION_TIERS[0]
    if (!tier) throw new Error('Nothing is promoted')
    const fundsScope = name === 'simulated' ? 'sandbox' : 'real'
    const payable = { ownerId, payableType: 'promotion_order', payableId: orderId, fundsScope } as const
    const money = { channel: index % 2 ? 'wechat' : 'alipay', amountMinor: tier.priceCnyMinor } as const
    return {
      orderId,
      ownerId,
      key: orderId,
      tier,
      createdAtMs,
      state: 'paid',
      releaseId: 'drama-umbrella',
      workTitle: '雨停之前别回头',
      orderNo: orderNoOf('HP', createdAtMs, index),
      ...(paymentState && { payment: samplePayment({ ...payable, ...money }, createdAtMs, paymentState) }),
      ...order,
    }
  })
}
