/*
 * Carries a production order from the accepted quote through payment to delivery. Orders, payments
 * and sponsorships sit in the shared world.finance and are changed in place. The other steps lean
 * on settleProduction, which takes over the outcome of a payment: paying and cancelling both begin
 * with it, so that they do not decide on an outdated state. The progress of a paid order is not
 * stored but worked out from the clock whenever the order is described.
 */
import { randomUUID } from 'node:crypto'
import { promoVideos } from '../../catalogue/promo-videos'
import type { CreationWorld } from '../../creation/creation-world'
import { Refusal } from '../../replies'
import type { World } from '../../world'
import { fundsScopeOf, isSilentAbout, orderNoOf, requireChannel } from '../finance'
import { closePayment, describePayment, hearOfPayment, openPayment, payAtProvider, type Channel } from '../payments'
import type { KeptProduction } from './kept-production'
import { findPendingProduction, quoteStory, requireProducedStory } from './quotes'

/** How long after it was paid each step begins. */
const STEPS = [
  { state: 'delivered', afterMs: 600_000 },
  { state: 'in_production', afterMs: 180_000 },
  { state: 'accepted', afterMs: 60_000 },
] as const

/**
 * Only an order that awaits payment and has one can change here, so after a success further calls
 * do nothing and the sponsors are not charged again. Reconcile, checkout and cancel set isAsking;
 * plain reads leave it false.
 */
export function settleProduction(world: World, order: KeptProduction, isAsking = false): KeptProduction {
  const { payment } = order
  if (order.state !== 'awaiting_payment' || !payment) return order
  if (isSilentAbout(world.finance, payment, isAsking)) return order
  hearOfPayment(payment, isAsking)
  if (payment.state === 'succeeded') confirm(world, order, payment.paidAtMs)
  return order
}

/** The friends' money is used up from here on. */
function confirm({ finance }: World, order: KeptProduction, atMs = Date.now()): void {
  Object.assign(order, { state: 'paid', confirmedAtMs: atMs })
  const videos = promoVideos.filter(({ storyId }) => storyId === order.story.releaseId)
  // Spreads the deduction over the sponsorships in list order, taking from each no more than it
  // has left. With 500 due and two unused sponsorships of 300 and 400, the first gives 300 and the
  // second 200, which leaves 200 for later orders.
  let due = order.offer.sponsorDeductionMinor
  for (const one of finance.sponsorships) {
    if (one.payment.state !== 'succeeded' || !videos.some(({ releaseId }) => releaseId === one.releaseId)) continue
    const part = Math.min(due, one.payment.amountMinor - one.usedMinor)
    one.usedMinor += part
    due -= part
  }
}

export interface ProductionWish {
  sourceVersionId: string
  packageId: string
  idempotencyKey: string
  quoteToken: string
  expectedFundsScope: string
  expectedAmountMinor: number
}

export function orderProduction(
  world: World,
  creation: CreationWorld,
  ownerId: string,
  wish: ProductionWish,
): KeptProduction {
  const { finance } = world
  const { idempotencyKey: key, packageId, quoteToken, expectedAmountMinor } = wish
  // This comes before the other checks: a retry would otherwise meet its own unpaid order below
  // and be refused as pending.
  const known = finance.productions.find((one) => one.ownerId === ownerId && one.key === key)
  if (known) return settleProduction(world, known)
  const story = requireProducedStory(creation, ownerId, wish.sourceVersionId)
  const pending = findPendingProduction(world, story)
  if (pending) {
    const text = '这部故事已有待处理的承制订单'
    throw new Refusal(409, 'production_payment_pending', text, {}, undefined, { orderId: pending.orderId })
  }
  const fundsScope = fundsScopeOf(finance)
  if (wish.expectedFundsScope !== fundsScope) {
    throw new Refusal(409, 'payment_environment_mismatch', '支付环境已切换')
  }
  // The price is worked out afresh, and both token and amount must match it. An unknown packageId
  // leaves quoted undefined and is refused in the same way.
  const quoted = quoteStory(world, ownerId, story).items.find(({ offer }) => offer.packageId === packageId)
  if (quoted?.item.quoteToken !== quoteToken || quoted.offer.priceCnyMinor !== expectedAmountMinor) {
    throw new Refusal(409, 'payment_amount_mismatch', '价格已更新')
  }
  const createdAtMs = Date.now()
  const order: KeptProduction = {
    orderId: randomUUID(),
    orderNo: orderNoOf('PD', createdAtMs, finance.productions.length),
    ownerId,
    key,
    story,
    offer: quoted.offer,
    fundsScope,
    createdAtMs,
    state: 'awaiting_payment',
  }
  finance.productions.push(order)
  return order
}

/** Gives the payment to be made in a wallet, or nothing when none is needed. Another method closes the one before. */
export function payForProduction(
  world: World,
  order: KeptProduction,
  wish: { channel: Channel | 'sandbox' | 'none'; expectedFundsScope?: string; expectedAmountMinor: number },
) {
  const { finance } = world
  const { channel } = wish
  // An earlier payment may have gone through in the meantime; without this step the order could be
  // paid for twice.
  settleProduction(world, order, true)
  if (order.state !== 'awaiting_payment') return undefined
  const amountMinor = order.offer.priceCnyMinor
  // 'none' and a price of 0 must come together: 'none' is refused for 28500, and a wallet is
  // refused for 0.
  if (wish.expectedAmountMinor !== amountMinor || (channel === 'none') !== (amountMinor === 0)) {
    throw new Refusal(409, 'payment_amount_mismatch', '价格已更新')
  }
  if (channel === 'none') {
    confirm(world, order)
    return undefined
  }
  requireChannel(finance, channel, wish.expectedFundsScope)
  if (order.fundsScope !== fundsScopeOf(finance)) {
    throw new Refusal(409, 'payment_environment_mismatch', '支付环境已切换')
  }
  const wallet = channel === 'sandbox' ? 'wechat' : channel
  if (order.payment) {
    // Repeating the checkout with the same wallet gives back the pending payment instead of
    // opening another. Otherwise the old one is closed and the order settled again, and no new
    // payment is opened if the old one had succeeded after all.
    if (order.payment.state === 'pending' && order.payment.channel === wallet) return order.payment
    closePayment(order.payment)
    settleProduction(world, order, true)
    if (order.payment.state === 'succeeded') return undefined
  }
  const payable = { ownerId: order.ownerId, payableType: 'production_order', payableId: order.orderId } as const
  order.payment = openPayment({ ...payable, channel: wallet, fundsScope: order.fundsScope, amountMinor })
  finance.payments.push(order.payment)
  if (channel !== 'sandbox') return order.payment
  payAtProvider(order.payment, true)
  settleProduction(world, order, true)
  return undefined
}

/** Looks for money first: what was paid for stays bought. */
export function cancelProduction(world: World, order: KeptProduction, reason: string): void {
  settleProduction(world, order, true)
  if (order.payment) closePayment(order.payment)
  settleProduction(world, order, true)
  // An order that is already cancelled matches neither branch, so cancelling twice changes nothing
  // and keeps the first reason.
  if (order.state === 'awaiting_payment') Object.assign(order, { state: 'cancelled', lastReason: reason })
  else if (order.state === 'paid') throw new Refusal(409, 'order_state_changed', '订单状态已变化')
}

function stateOf({ state, fate, confirmedAtMs = 0 }: KeptProduction): string {
  if (fate) return fate
  if (state !== 'paid') return state
  // STEPS runs from the latest step to the earliest, so the first match is the furthest step
  // reached: 200 seconds after confirmation that is 'in_production', and during the first minute
  // nothing matches and it stays 'paid'.
  return STEPS.find(({ afterMs }) => Date.now() >= confirmedAtMs + afterMs)?.state ?? 'paid'
}

export function describeProduction(order: KeptProduction) {
  const { orderId, orderNo, createdAtMs, story, offer, payment, lastReason } = order
  const state = stateOf(order)
  const isUnderWay = ['accepted', 'in_production', 'delivered'].includes(state)
  const { assetId, versionId: sourceVersionId, releaseId, title } = story
  return {
    orderId,
    orderNo,
    state,
    sourceVersionId,
    storyAssetId: assetId,
    packageSnapshot: offer,
    createdAt: new Date(createdAtMs).toISOString(),
    story: { sourceVersionId, title, releaseId, availability: 'available' },
    paymentId: payment?.paymentId ?? null,
    ...(payment && { payment: describePayment(payment) }),
    refundedMinor: payment?.refundedMinor ?? 0,
    lastReason: lastReason ?? null,
    cancellationConfirmed: state === 'cancelled',
    consultantAssigned: isUnderWay,
    consultant: isUnderWay ? { name: '周宁', maskedPhone: '138****0620' } : null,
  }
}
