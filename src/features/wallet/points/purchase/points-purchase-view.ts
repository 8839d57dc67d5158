/*
 * Turns the state of the offers and of the payment into the page's texts and its button. It keeps
 * nothing itself, so it has to be called again after each change.
 */
import { findPaymentObstacle } from '../../payments/payment-methods'
import type { PaymentState } from './use-points-purchase'
import type { OffersState } from './point-offers'
import { routeOf } from './payment-means'

const UNAVAILABLE = '暂时无法支付，请稍后再试。'

/** Why no wallet can be used at all. */
function findObstacle({ means, method }: OffersState): string {
  // One enabled method is enough, chosen or not.
  if (!means || means.methods.some(({ disabled }) => !disabled)) return ''
  return findPaymentObstacle(means.methods, method, routeOf(means, method).blockedMessage) || UNAVAILABLE
}

/**
 * The first match wins: an order being watched comes before a failed load.
 */
function labelOf(offers: OffersState, { watchedId, isUnknown }: PaymentState): string {
  if (watchedId) return '查看订单状态'
  if (offers.retry?.isUnread) return '重新读取订单'
  if (offers.status === 'failed') return '重新加载积分包'
  if (isUnknown) return '继续支付'
  return offers.status === 'ready' && findObstacle(offers) ? '暂不可支付' : '确认支付'
}

/** What the purchase page says, and what its button does next. */
export function describePointsPurchase(offers: OffersState, payment: PaymentState) {
  const isFailed = offers.status === 'failed'
  // In these cases the button reads or opens something instead of paying, so no obstacle may
  // disable it.
  const retryAvailable = payment.watchedId !== '' || isFailed || offers.retry?.isUnread === true
  const obstacle = findObstacle(offers)
  const isRefused = Boolean(offers.retry?.refusal)
  return {
    retryAvailable,
    ctaLabel: labelOf(offers, payment),
    submitDisabled: !retryAvailable && (isRefused || obstacle !== ''),
    errorMessage: isFailed ? '暂时无法读取可购买的积分，请稍后重试。' : payment.error || obstacle,
  }
}
