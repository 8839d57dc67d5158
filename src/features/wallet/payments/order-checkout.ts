import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { isObjectRecord } from '@/lib/object-record'
import { handOffOrder } from './order-hand-off'
import {
  hasOrderEnded,
  notPaid,
  orderInAnswer,
  unclearPayment,
  type OrderPayment,
  type OrderPaymentFailure,
} from './order-payment'
import type { PaymentProviderCapability } from './payment-capability'
import type { FundsScope } from './payment-record'
import { fetchPaymentCapability } from './payment-route'
import { dropUnansweredPayment, isPaymentOverdue } from './payment-wait'
import { isWalletProvider, type WalletProvider } from './wallets'

/** "sandbox": test funds of the server's own. "none": there is nothing to pay. */
export type CheckoutRoute = WalletProvider | 'sandbox' | 'none'

export interface OrderCheckout {
  orderId: string
  route: CheckoutRoute
  /** What the buyer has seen. The server refuses anything else. */
  expectedFundsScope?: FundsScope
  expectedAmountMinor?: number
  /** False once the buyer has left the page. One that is only hidden by a wallet hasn't been left. */
  isActive?(): boolean
}

/** What is bought, as far as paying for it differs. */
export interface PayableKind {
  /** "/api/v1/production-orders" */
  path: string
  purpose?: 'production-service'
  /** Why a wallet can't be used for it now. */
  refuseWallet(provider: WalletProvider, capability: PaymentProviderCapability): string | null
  read(answer: unknown, orderId: string): OrderPayment
  explainCheckout(error: unknown, orderId: string): OrderPaymentFailure
  explainReconcile(error: unknown, orderId: string): OrderPaymentFailure
}

const post = async (kind: PayableKind, orderId: string, step: string, body?: object): Promise<unknown> => {
  const path = `${kind.path}/${encodeURIComponent(orderId)}/${step}`
  const options = body ? { method: 'POST', body: JSON.stringify(body) } : { method: 'POST' }
  return (await getConsumerApiClient().request(path, options)).data
}

/** Has the server ask the provider what became of the payment. Never fails. */
export async function reconcileOrder(kind: PayableKind, orderId: string): Promise<OrderPayment> {
  try {
    const answer = await post(kind, orderId, 'reconcile')
    dropUnansweredPayment()
    return kind.read(answer, orderId)
  } catch (error) {
    return kind.explainReconcile(error, orderId)
  }
}

/** Pays for an order that waits for it. What the wallet says decides nothing: the server is asked after it. Never fails. */
export async function checkoutOrder(kind: PayableKind, request: OrderCheckout): Promise<OrderPayment> {
  const orderId = request.orderId.trim()
  if (!orderId) return { ok: false, kind: 'invalid', message: '订单标识无效。', recoveryAction: 'return' }
  const isSameBuyer = captureSessionCurrency()
  const isActive = (): boolean => isSameBuyer() && request.isActive?.() !== false
  const left = (): OrderPaymentFailure => unclearPayment(orderId, '页面已离开，请查询订单状态。')

  const { route } = request
  const capability = route === 'none' ? null : await fetchPaymentCapability(kind.purpose)
  if (!isActive()) return left()
  const refusal = refuse(kind, request, capability)
  if (refusal) return notPaid('blocked_by_env', orderId, refusal)

  let answer: Readonly<Record<string, unknown>>
  try {
    const data = orderInAnswer(
      await post(kind, orderId, 'checkout', {
        channel: route,
        expectedFundsScope: capability?.fundsScope ?? undefined,
        expectedAmountMinor: request.expectedAmountMinor,
      }),
    )
    answer = isObjectRecord(data) ? data : {}
  } catch (error) {
    return kind.explainCheckout(error, orderId)
  }
  if (hasOrderEnded(answer)) return kind.read(answer, orderId)
  if (!isSameBuyer()) return left()

  const { clientAction } = answer
  const isWallet = isWalletProvider(route)
  if (isWallet && !clientAction) return kind.read(answer, orderId)
  if (isWallet) {
    const earlier = isPaymentOverdue() ? await reconcileOrder(kind, orderId) : null
    if (earlier?.ok) return earlier
    const fundsScope = capability?.fundsScope ?? null
    const failure = await handOffOrder({ orderId, provider: route, clientAction, fundsScope, isActive })
    if (failure) return failure
  } else if (route === 'sandbox' && clientAction) {
    return unclearPayment(orderId, '支付信息暂未确认，请查询订单状态。')
  }
  // Somebody else is signed in by now: the order isn't theirs to ask for.
  return isSameBuyer() ? reconcileOrder(kind, orderId) : left()
}

function refuse(
  kind: PayableKind,
  { route, expectedFundsScope }: OrderCheckout,
  capability: PaymentProviderCapability | null,
): string | null {
  if (expectedFundsScope && expectedFundsScope !== capability?.fundsScope) {
    return '支付环境已更新，请确认最新提示后再试。'
  }
  if (!capability || route === 'none') return null
  if (route !== 'sandbox') return kind.refuseWallet(route, capability)
  const isOpen = capability.mode === 'sandbox' && capability.paymentEnabled
  return isOpen ? null : '当前沙箱暂不可用，未完成支付。'
}
