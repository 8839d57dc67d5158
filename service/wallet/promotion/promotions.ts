/*
 * Creates promotion orders for works, opens their payments and takes over the outcome. Orders and
 * payments sit in world.finance and are changed in place. An unpaid order gets its state from
 * finance.unpaidPromotions, once when it is created and again at checkout, while settlePromotion
 * moves it to 'paid' when its payment has succeeded.
 */
import { randomUUID } from 'node:crypto'
import { findWork, ownerIdOf } from '../../catalogue/works'
import { findPublicWork } from '../../creation/dramas/dramas'
import { Refusal } from '../../replies'
import type { World } from '../../world'
import { fundsScopeOf, orderNoOf, requireChannel } from '../finance'
import { closePayment, describePayment, hearOfPayment, openPayment, payAtProvider, type Channel } from '../payments'
import { isUnpaid, PROMOTION_TIERS, type KeptPromotion } from './kept-promotion'

/**
 * Orders that are paid, cancelled or refunded are returned untouched, so a late payment result
 * cannot revive a cancelled one.
 */
export function settlePromotion(order: KeptPromotion, isAsking = false): KeptPromotion {
  const { payment } = order
  if (!isUnpaid(order) || !payment) return order
  hearOfPayment(payment, isAsking)
  if (payment.state === 'succeeded') order.state = 'paid'
  return order
}

export interface PromotionWish {
  releaseId: string
  packageId: string
  idempotencyKey: string
}

export function orderPromotion(world: World, ownerId: string, wish: PromotionWish): KeptPromotion {
  const { finance } = world
  const { releaseId, packageId, idempotencyKey: key } = wish
  const known = finance.promotions.find((one) => one.ownerId === ownerId && one.key === key)
  // A key stands for one work and one package. Using it for another pair is refused, since the
  // caller would otherwise get back an order for something else.
  if (known && (known.releaseId !== releaseId || known.tier.packageId !== packageId)) {
    throw new Refusal(409, 'idempotency_key_reused')
  }
  if (known) return settlePromotion(known)
  const listed = findWork(world, releaseId)
  const work = listed && findPublicWork(world, listed)
  // A work that is not public and a work of another owner get the same refusal.
  if (!work || ownerIdOf(work) !== ownerId) throw new Refusal(422, 'promotion_release_invalid', '这部作品暂不可助推')
  const tier = PROMOTION_TIERS.find((one) => one.packageId === packageId)
  if (!tier) throw new Refusal(404, 'promotion_package_not_found', '助推档位已下架')
  const createdAtMs = Date.now()
  const order: KeptPromotion = {
    orderId: randomUUID(),
    orderNo: orderNoOf('HP', createdAtMs, finance.promotions.length),
    ownerId,
    key,
    releaseId,
    workTitle: work.title,
    tier,
    createdAtMs,
    state: finance.unpaidPromotions,
  }
  finance.promotions.push(order)
  return order
}

/** Gives the payment to be made in a wallet. Only test funds buy viewers: there are none to be had for real money here. */
export function payForPromotion(
  world: World,
  order: KeptPromotion,
  wish: { channel: Channel | 'sandbox'; expectedFundsScope?: string; expectedAmountMinor?: number },
) {
  const { finance } = world
  settlePromotion(order, true)
  if (!isUnpaid(order)) return undefined
  // The setting may have changed since the order was made. This must stay behind the check above,
  // or a paid order would fall back to an unpaid state.
  order.state = finance.unpaidPromotions
  if (order.state === 'provider_unavailable') return undefined
  const amountMinor = order.tier.priceCnyMinor
  if ((wish.expectedAmountMinor ?? amountMinor) !== amountMinor) {
    throw new Refusal(409, 'payment_amount_mismatch', '价格已更新')
  }
  requireChannel(finance, wish.channel, wish.expectedFundsScope)
  if (fundsScopeOf(finance) !== 'sandbox') throw new Refusal(503, 'promotion_payment_unavailable', '上热门暂不可支付')
  const wallet = wish.channel === 'sandbox' ? 'alipay' : wish.channel
  if (order.payment) {
    if (order.payment.state === 'pending' && order.payment.channel === wallet) return order.payment
    closePayment(order.payment)
    // The old payment may have succeeded before it was closed, and a new one would then charge for
    // the same order twice.
    if (!isUnpaid(settlePromotion(order, true))) return undefined
  }
  const payable = { ownerId: order.ownerId, payableType: 'promotion_order', payableId: order.orderId } as const
  order.payment = openPayment({ ...payable, channel: wallet, fundsScope: 'sandbox', amountMinor })
  finance.payments.push(order.payment)
  if (wish.channel !== 'sandbox') return order.payment
  // A sandbox payment is made and settled within this call, so there is nothing to hand to a
  // wallet.
  payAtProvider(order.payment, true)
  settlePromotion(order, true)
  return undefined
}

export function describePromotion(order: KeptPromotion) {
  const { orderId, orderNo, key, releaseId, workTitle, tier, state, createdAtMs, payment, lifecycle } = order
  const { packageId, label, exposureCommitment, priceCnyMinor } = tier
  // sandboxExposureSimulated appears only on a paid order whose payment used test funds; an order
  // with a lifecycle shows that instead.
  return {
    orderId,
    orderNo,
    state,
    releaseId,
    packageId,
    workTitle,
    idempotencyKey: key,
    tierLabel: label,
    paymentKind: 'cash',
    packageSnapshot: { exposureCommitment, priceCnyMinor },
    createdAt: new Date(createdAtMs).toISOString(),
    paymentId: payment?.paymentId ?? null,
    ...(payment && { payment: describePayment(payment) }),
    ...(state === 'paid' && payment?.fundsScope === 'sandbox' && !lifecycle && { sandboxExposureSimulated: true }),
    ...(lifecycle && { lifecycle }),
  }
}
