/*
 * Fits promotions into the shared order checkout: `promotion` holds the path, the refusal of
 * wallets and the readers of answers and errors, and the two functions at the end pass it to
 * `checkoutOrder` and `reconcileOrder`. Answers become an `OrderPayment` in
 * `toPromotionPaymentOutcome`, errors in `explain`, which a checkout refines once more. Real funds
 * are turned away both in the route and in `refuseWallet`.
 */
import { failureFacts } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { checkoutOrder, reconcileOrder, type OrderCheckout, type PayableKind } from '../payments/order-checkout'
import {
  explainRefusedCheckout,
  notPaid,
  orderInAnswer,
  readOrderPayment,
  unclearPayment,
  type OrderPayment,
  type OrderPaymentFailure,
} from '../payments/order-payment'
import { paymentChannelOf, type PaymentProviderCapability, type WalletProvider } from '../payments/payment-capability'
import { resolveOrderRoute, type PaymentRoute } from '../payments/payment-route'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'

/** How a promotion can be paid on this phone now. Real money buys none. */
export function hotPromoPaymentRoute(
  capability: PaymentProviderCapability,
  isClientSupported: boolean,
  method: WalletProvider,
): Pick<PaymentRoute, 'route' | 'blockedMessage'> {
  return capability.fundsScope === 'real'
    ? { route: 'blocked', blockedMessage: '当前暂未开放真实上热门支付。' }
    : resolveOrderRoute(capability, isClientSupported, method)
}

export function toPromotionPaymentOutcome(answer: unknown, orderId: string): OrderPayment {
  // The id must match before `provider_unavailable` counts as unpaid. An answer about another
  // order goes on to `readOrderPayment`.
  const order = orderInAnswer(answer)
  const isRefused = isObjectRecord(order) && order.orderId === orderId && order.state === 'provider_unavailable'
  return isRefused
    ? notPaid('blocked_by_env', orderId, '上热门服务暂不可用，未完成支付。')
    : readOrderPayment(answer, orderId, '上热门订单已支付。')
}

/**
 * Only a changed price is told as unpaid. After any other error money may have moved, so the
 * payment stays unclear.
 */
function explain(error: unknown, orderId: string): OrderPaymentFailure {
  return failureFacts(error).serverCode === 'payment_amount_mismatch'
    ? notPaid('price-changed', orderId, '价格已更新，请刷新页面核对后再支付。')
    : unclearPayment(orderId)
}

const explainCheckout = (error: unknown, orderId: string): OrderPaymentFailure =>
  explainRefusedCheckout(error, explain(error, orderId), orderId, '上热门支付未被受理，未完成支付。')

const promotion: PayableKind = {
  path: '/api/v1/promotion-orders',
  refuseWallet(provider, capability) {
    // The capability and the wallet's own channel must both be open. A missing channel counts as
    // shut.
    const isOpen = capability.paymentEnabled && paymentChannelOf(capability, provider)?.paymentEnabled === true
    const canPay = isWalletPaymentClient() && capability.fundsScope === 'sandbox' && isOpen
    return canPay ? null : '当前暂未开放支付宝上热门支付。'
  },
  read: toPromotionPaymentOutcome,
  explainCheckout,
  explainReconcile: explain,
}

export const checkoutPromotionOrder = (request: OrderCheckout): Promise<OrderPayment> =>
  checkoutOrder(promotion, request)
export const reconcilePromotionOrder = (orderId: string): Promise<OrderPayment> => reconcileOrder(promotion, orderId)
