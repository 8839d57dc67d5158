import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { decodePointOrder, type PointOrder } from './point-order'
import { describePointOrder } from './point-order-status'

/** What to do next: go back to the choice, look at the order, or wait while it may still settle. */
export type RecoveryAction = 'return' | 'check-order' | 'observe-order'

export interface PaymentFailure {
  ok: false
  /** "invalid" and "blocked_by_env": no wallet was opened. "unknown-outcome": it may have been paid. */
  kind: 'invalid' | 'blocked_by_env' | 'price-changed' | 'unknown-outcome'
  message: string
  recoveryAction: RecoveryAction
}
export type PaymentOutcome = { ok: true; data: PointOrder } | PaymentFailure

export const paymentFailure = (
  kind: PaymentFailure['kind'],
  message: string,
  recoveryAction: RecoveryAction = 'return',
): PaymentFailure => ({ ok: false, kind, message, recoveryAction })

/** For a payment that was begun earlier. Its buyer may have paid in the wallet, so nothing says that no money was taken. */
export const withoutAssurance = (failure: PaymentFailure): PaymentFailure => ({
  ...failure,
  message: failure.message.replace('，未扣款、未发放积分', ''),
})

const UNCONFIRMED = '支付结果未确认，请通过订单记录核验。'

/** Only the server's order decides. */
export function outcomeFromPointOrder(value: unknown, recoveryAction: RecoveryAction = 'check-order'): PaymentOutcome {
  const order = decodePointOrder(value)
  if (!order.ok) return paymentFailure('unknown-outcome', UNCONFIRMED, recoveryAction)
  const { phase, description, polling } = describePointOrder(order.data)
  if (phase === 'succeeded') return { ok: true, data: order.data }
  if (order.data.state === 'cancelled') return paymentFailure('unknown-outcome', description, 'return')
  if (order.data.paymentState === 'failed') {
    const text = '支付未完成，未发放积分；请在订单记录中核验后再试。'
    return paymentFailure('unknown-outcome', text, 'check-order')
  }
  return paymentFailure('unknown-outcome', UNCONFIRMED, polling ? recoveryAction : 'check-order')
}

const REFUSALS = new Map<string, PaymentFailure>([
  ...['payment_retry_unavailable', 'payment_retry_confirmation_required'].map(
    (code) => [code, paymentFailure('unknown-outcome', '原订单状态已变化，请查看订单。', 'observe-order')] as const,
  ),
  ['payment_amount_mismatch', paymentFailure('price-changed', '价格已更新，请刷新页面核对后再支付。')],
])
const WALLET_REFUSALS = new Map<string, PaymentFailure>([
  [
    'payment_environment_mismatch',
    paymentFailure('blocked_by_env', '支付环境已切换，原订单需要核验；请刷新页面后重试。'),
  ],
  ['test_real_payment_limit', paymentFailure('blocked_by_env', '金额超过本次真实支付测试的单笔限额，未唤起付款。')],
  ['test_real_payment_forbidden', paymentFailure('blocked_by_env', '当前账号未获准进行真实支付测试，未唤起付款。')],
  [
    'payment_result_unknown',
    paymentFailure('unknown-outcome', '上一笔支付结果未确认，请稍后在订单记录中核验，不会重复扣款。', 'check-order'),
  ],
])

/** A refused checkout has begun no payment, whatever its reason. */
const unlisted = (error: unknown, recoveryAction: RecoveryAction): PaymentFailure =>
  isOutcomeUnknown(error)
    ? paymentFailure('unknown-outcome', UNCONFIRMED, recoveryAction)
    : paymentFailure('blocked_by_env', '本次支付未被受理，未扣款、未发放积分。')

/** Why an order could not be taken to a wallet. */
export function mapCheckoutError(error: unknown, unavailable: string): PaymentFailure {
  const { serverCode = '', status } = failureFacts(error)
  const refusal = REFUSALS.get(serverCode) ?? WALLET_REFUSALS.get(serverCode)
  if (refusal) return refusal
  return status === 503 || serverCode === 'payment_provider_unavailable'
    ? paymentFailure('blocked_by_env', unavailable)
    : unlisted(error, 'check-order')
}

export function mapSandboxCheckoutError(error: unknown): PaymentFailure {
  const { serverCode = '', status } = failureFacts(error)
  const refusal = REFUSALS.get(serverCode)
  if (refusal) return refusal
  return status === 503 || serverCode === 'sandbox_unavailable'
    ? paymentFailure('blocked_by_env', '支付沙箱暂不可用，未扣款、未发放积分。')
    : unlisted(error, 'observe-order')
}
