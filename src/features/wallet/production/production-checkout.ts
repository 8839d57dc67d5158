/*
 * Adapts the shared order checkout to production orders. The production object supplies the path,
 * the wallet check, the reading of replies and the wording of failures; checkoutOrder and
 * reconcileOrder do the work with it. Failures are made by notPaid or unclearPayment, and the
 * difference matters: the first says that no payment was made, the second leaves it open.
 */
import { failureFacts } from '@/api/api-client-error'
import { checkoutOrder, reconcileOrder, type OrderCheckout, type PayableKind } from '../payments/order-checkout'
import {
  explainRefusedCheckout,
  isOrderAccessLost,
  notPaid,
  readOrderPayment,
  unclearPayment,
  type OrderPayment,
  type OrderPaymentFailure,
} from '../payments/order-payment'
import { paymentChannelOf } from '../payments/payment-capability'
import { resolveOrderRoute } from '../payments/payment-route'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'
import { WALLETS } from '../payments/wallets'
import { isProductionBought } from './production-states'

const PURPOSE = 'production-service'

/** How a production can be paid on this phone now. */
export const productionPaymentRoute = resolveOrderRoute

const REFUSED = '承制支付未被受理，未完成支付。'
const PRICE_CHANGED = '价格已更新，请刷新页面核对后再支付。'

/**
 * Explains a failed check directly, and a failed checkout as a fallback. Whatever isn't a lost
 * access or a changed price stays unclear, because an unexplained error doesn't prove that no
 * money moved.
 */
function explainPayment(error: unknown, orderId: string): OrderPaymentFailure {
  if (isOrderAccessLost(error)) return notPaid('access-lost', orderId, '这笔承制订单已不可访问。')
  const code = failureFacts(error).serverCode
  return code === 'payment_amount_mismatch' ? notPaid('price-changed', orderId, PRICE_CHANGED) : unclearPayment(orderId)
}

/**
 * The 404 has to be handled before the access check, which would count it as a lost order.
 */
function explainCheckout(error: unknown, orderId: string): OrderPaymentFailure {
  const { status, serverCode } = failureFacts(error)
  // The order was read again: only its payment is missing.
  if (status === 404) return notPaid('blocked_by_env', orderId, REFUSED)
  // Drops the code when access is lost, so that no quote message can hide that.
  const code = isOrderAccessLost(error) ? undefined : serverCode
  if (code === 'support_quote_changed') {
    return notPaid('quote-expired', orderId, '赞助抵扣已变更，请取消原单后重新报价。')
  }
  if (code === 'support_quote_expired') {
    return notPaid('quote-expired', orderId, '本单使用的赞助已到期，请重新报价。')
  }
  if (code === 'support_funds_unconfirmed') {
    return unclearPayment(orderId, '正在核对亲友赞助的到账顺序，请稍后重试。')
  }
  return explainRefusedCheckout(error, explainPayment(error, orderId), orderId, REFUSED)
}

/** What the server says of an order, once it was asked to be paid. */
const productionOutcomeFromOrder = (reply: unknown, orderId: string): OrderPayment =>
  readOrderPayment(reply, orderId, '承制订单已支付。', isProductionBought)

const production: PayableKind = {
  path: '/api/v1/production-orders',
  purpose: PURPOSE,
  refuseWallet(provider, capability) {
    const isOpen = paymentChannelOf(capability, provider)?.paymentEnabled === true
    // The phone must support wallets for this purpose, the capability must state its funds, and
    // the provider's channel must be open. One miss refuses the wallet.
    const canPay = isWalletPaymentClient(PURPOSE) && capability.fundsScope !== null && isOpen
    return canPay ? null : `当前暂未开放${WALLETS[provider].brand}承制支付。`
  },
  read: productionOutcomeFromOrder,
  explainCheckout,
  explainReconcile: explainPayment,
}

export const checkoutProductionOrder = (request: OrderCheckout): Promise<OrderPayment> =>
  checkoutOrder(production, request)
export const reconcileProductionOrder = (orderId: string): Promise<OrderPayment> => reconcileOrder(production, orderId)
