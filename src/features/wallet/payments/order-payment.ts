import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'

/** What became of paying for an order. "unknown-outcome" may have been paid. */
export type OrderPayment =
  | { ok: true; orderId: string; state: string; message: string }
  | {
      ok: false
      kind: 'invalid' | 'blocked_by_env' | 'access-lost' | 'price-changed' | 'quote-expired' | 'unknown-outcome'
      /** Missing only when there was none to pay. */
      orderId?: string
      message: string
      /** "return": nothing was begun. "check-order": look at the order before you pay again. */
      recoveryAction: 'return' | 'check-order'
    }
export type OrderPaymentFailure = Extract<OrderPayment, { ok: false }>

/** Nothing was begun, for this reason. */
export const notPaid = (
  kind: Exclude<OrderPaymentFailure['kind'], 'unknown-outcome'>,
  orderId: string,
  message: string,
): OrderPaymentFailure => ({ ok: false, kind, orderId, message, recoveryAction: 'return' })

export const unclearPayment = (
  orderId: string,
  message = '支付结果暂未确认，请查询订单状态。',
): OrderPaymentFailure => ({ ok: false, kind: 'unknown-outcome', orderId, message, recoveryAction: 'check-order' })

/**
 * A refused checkout has begun no payment, whatever its reason: the order can still be paid, or another one made. Only while the
 * server still asks after an earlier payment it may have been paid. `failure` is what its code says.
 */
export function explainRefusedCheckout(
  error: unknown,
  failure: OrderPaymentFailure,
  orderId: string,
  message: string,
): OrderPaymentFailure {
  const isRefused = !isOutcomeUnknown(error) && failureFacts(error).serverCode !== 'payment_result_unknown'
  return isRefused && failure.kind === 'unknown-outcome' ? notPaid('blocked_by_env', orderId, message) : failure
}

/** The order is gone for this person; asking again won't help. */
export const isOrderAccessLost = (error: unknown): boolean => [401, 403, 404].includes(failureFacts(error).status ?? 0)

const ENDED_ORDERS = ['paid', 'failed', 'cancelled']
export const hasOrderEnded = ({ state }: Readonly<Record<string, unknown>>): boolean =>
  ENDED_ORDERS.includes(String(state))

/** An answer is the order itself, or holds it. */
export const orderInAnswer = (answer: unknown): unknown =>
  isObjectRecord(answer) && isObjectRecord(answer.data) ? answer.data : answer

/** What the server says of orders that were paid, or can't be any more, whatever was bought. */
const SETTLED = [
  ...ENDED_ORDERS,
  'succeeded',
  'accepted',
  'in_production',
  'delivered',
  'refund_review',
  'refunding',
  'refunded',
  'partially_refunded',
  'chargeback',
]
/** Nothing that the provider knows can change how its payment ended. */
export function isOrderSettled(answer: unknown): boolean {
  const order = orderInAnswer(answer)
  // An order of points may wait for them after its payment has ended.
  return isObjectRecord(order) && [order.state, order.paymentState].some((state) => SETTLED.includes(String(state)))
}

/** Only what the server says of this very order decides. */
export function readOrderPayment(
  answer: unknown,
  orderId: string,
  paidText: string,
  isPaid = (state: string): boolean => state === 'paid',
): OrderPayment {
  const order = orderInAnswer(answer)
  if (!isObjectRecord(order) || order.orderId !== orderId || typeof order.state !== 'string') {
    return unclearPayment(orderId)
  }
  const { state } = order
  if (isPaid(state)) return { ok: true, orderId, state, message: paidText }
  return hasOrderEnded(order) ? unclearPayment(orderId, '订单未完成，请查询订单状态后再试。') : unclearPayment(orderId)
}
