import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { isObjectRecord } from '@/lib/object-record'
import { askProvider } from './ask-provider'
import { noteCheck } from './order-checks'
import { handOffOrder, type HandOffRefusal } from './order-hand-off'
import {
  hasOrderEnded,
  notPaid,
  orderInAnswer,
  unclearPayment,
  type OrderPayment,
  type OrderPaymentFailure,
} from './order-payment'
import type { PaymentProviderCapability } from './payment-capability'
import { payInApp, type OrderStanding } from './pay-in-app'
import type { FundsScope } from './payment-record'
import { fetchPaymentCapability } from './payment-route'
import { isWalletProvider, refusalsOf, type WalletProvider } from './wallets'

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
  /** Hears how a payment ended that was still open when the buyer came back. Null: the order's own page tells it. */
  ended: ((payment: OrderPayment) => void) | null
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

const pathOf = ({ path }: PayableKind, orderId: string): string => `${path}/${encodeURIComponent(orderId)}`

type Standing = OrderStanding<OrderPayment>

const readStanding = (kind: PayableKind, orderId: string, answer: unknown): Standing => {
  const order = orderInAnswer(answer)
  const hasEnded = isObjectRecord(order) && order.orderId === orderId && hasOrderEnded(order)
  const outcome = kind.read(answer, orderId)
  return { outcome, hasEnded: outcome.ok || hasEnded }
}
/** Nothing was paid for now. */
const unpaid = (outcome: OrderPayment): Standing => ({ outcome, hasEnded: false })

const ask = async (kind: PayableKind, orderId: string): Promise<Standing> =>
  readStanding(kind, orderId, await askProvider(pathOf(kind, orderId)))

/** Has the server ask the provider what became of the payment. Never fails. */
export async function reconcileOrder(kind: PayableKind, orderId: string): Promise<OrderPayment> {
  try {
    return (await noteCheck(orderId, () => ask(kind, orderId))).outcome
  } catch (error) {
    return kind.explainReconcile(error, orderId)
  }
}

const leftPage = (orderId: string): OrderPaymentFailure => unclearPayment(orderId, '页面已离开，请查询订单状态。')

/** Pays for an order that waits for it. What the wallet says decides nothing: the server is asked after it. Never fails. */
export async function checkoutOrder(kind: PayableKind, request: OrderCheckout): Promise<OrderPayment> {
  const orderId = request.orderId.trim()
  if (!orderId) return { ok: false, kind: 'invalid', message: '订单标识无效。', recoveryAction: 'return' }
  const isSameBuyer = captureSessionCurrency()
  const payment = {
    orderId,
    ask: () => ask(kind, orderId),
    open: () => openCheckout(kind, { ...request, orderId }, isSameBuyer),
    ended: request.ended,
  }
  try {
    if (isWalletProvider(request.route)) return (await payInApp(payment)) ?? leftPage(orderId)
    const standing = await payment.open()
    // Somebody else is signed in by now: the order isn't theirs to ask for.
    return (standing ?? (isSameBuyer() ? await noteCheck(orderId, payment.ask) : unpaid(leftPage(orderId)))).outcome
  } catch (error) {
    return kind.explainReconcile(error, orderId)
  }
}

/** Null once a wallet was open, or the server has taken the order as it is: then ask how it stands. */
async function openCheckout(
  kind: PayableKind,
  request: OrderCheckout,
  isSameBuyer: () => boolean,
): Promise<Standing | null> {
  const { orderId, route } = request
  const isActive = (): boolean => isSameBuyer() && request.isActive?.() !== false

  const capability = route === 'none' ? null : await fetchPaymentCapability(kind.purpose)
  if (!isActive()) return unpaid(leftPage(orderId))
  const refusal = refuse(kind, request, capability)
  if (refusal) return unpaid(notPaid('blocked_by_env', orderId, refusal))

  let answer: Readonly<Record<string, unknown>>
  try {
    const body = JSON.stringify({
      channel: route,
      expectedFundsScope: capability?.fundsScope ?? undefined,
      expectedAmountMinor: request.expectedAmountMinor,
    })
    const path = `${pathOf(kind, orderId)}/checkout`
    const order = orderInAnswer((await getConsumerApiClient().request(path, { method: 'POST', body })).data)
    answer = isObjectRecord(order) ? order : {}
  } catch (error) {
    // It may be about the payment: only the order says whether it is gone.
    if (failureFacts(error).status === 404) await getConsumerApiClient().request(pathOf(kind, orderId))
    return unpaid(kind.explainCheckout(error, orderId))
  }
  if (hasOrderEnded(answer)) return readStanding(kind, orderId, answer)
  if (!isSameBuyer()) return unpaid(leftPage(orderId))

  const { clientAction } = answer
  if (!isWalletProvider(route)) {
    return route === 'sandbox' && clientAction ? unpaid(unclearPayment(orderId, UNPREPARED)) : null
  }
  if (!clientAction) return readStanding(kind, orderId, answer)
  const end = await handOffOrder({
    provider: route,
    clientAction,
    fundsScope: capability?.fundsScope ?? null,
    isActive,
  })
  return 'refusal' in end ? unpaid(explainHandOff(end.refusal, route, orderId)) : null
}

const UNPREPARED = '支付信息暂未确认，请查询订单状态。'

function explainHandOff(refusal: HandOffRefusal, provider: WalletProvider, orderId: string): OrderPaymentFailure {
  if (refusal === 'missing') return notPaid('blocked_by_env', orderId, refusalsOf(provider).app)
  if (refusal === 'left') return leftPage(orderId)
  return refusal === 'busy' ? unclearPayment(orderId) : unclearPayment(orderId, UNPREPARED)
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
