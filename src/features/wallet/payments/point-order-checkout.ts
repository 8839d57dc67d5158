import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { isObjectRecord } from '@/lib/object-record'
import { askProvider } from './ask-provider'
import { noteCheck } from './order-checks'
import { handOffOrder, type HandOffRefusal } from './order-hand-off'
import { payInApp, type OrderStanding } from './pay-in-app'
import { paymentChannelOf, type PaymentProviderCapability } from './payment-capability'
import {
  mapCheckoutError,
  mapSandboxCheckoutError,
  outcomeFromPointOrder,
  paymentFailure,
  withoutAssurance,
  type PaymentFailure,
  type PaymentOutcome,
  type RecoveryAction,
} from './payment-outcome'
import type { FundsScope } from './payment-record'
import { fetchPaymentCapability } from './payment-route'
import { decodePointOrder, type PointOrder } from './point-order'
import { isWalletPaymentClient } from './wallet-hand-off'
import { refusalsOf, WALLETS, type WalletProvider, type WalletWord } from './wallets'

/** What the buyer has agreed to. The server refuses anything else. */
export interface PointOrderCheckoutRequest {
  orderId: string
  /** False once the page is gone or somebody else is signed in: nothing is begun then. */
  isActive?(): boolean
  expectedFundsScope?: FundsScope
  expectedAmountMinor?: number
  /** Goes on with a payment that is there already. */
  expectedPaymentId?: string
  /** For a purchase in place of a failed one. */
  expectedRetryPackageId?: string
  expectedRetryPoints?: number
  expectedFailedPaymentId?: string
  /** Told right before the server may act on the order. */
  onCheckoutRequest?(): void
}

type Wire = Readonly<Record<string, unknown>>
const orderPath = (orderId: string, rest = ''): string =>
  `/api/v1/point-orders/${encodeURIComponent(orderId.trim())}${rest}`

const NO_ORDER = '订单标识无效。'
const LEFT = '页面已离开；订单可在记录中继续核验，未确认前不会重复扣款。'
const left = (message = LEFT): PaymentFailure => paymentFailure('unknown-outcome', message, 'check-order')
const isGone = ({ isActive }: PointOrderCheckoutRequest): boolean => isActive?.() === false
const ENDED = ['succeeded', 'failed', 'cancelled']
const hasEnded = ({ state }: Wire): boolean => ENDED.includes(String(state))

type Sent = { ok: true; answer: Wire; capability: PaymentProviderCapability } | PaymentFailure

interface Road {
  channel?: WalletProvider
  unavailable: string
  left: string
  isOpen(capability: PaymentProviderCapability): boolean
  mapError(error: unknown): PaymentFailure
}

/** Asks the server for the payment's parameters, once everything still is as the buyer has seen it. */
async function sendCheckout(request: PointOrderCheckoutRequest, road: Road): Promise<Sent> {
  if (!request.orderId.trim()) return paymentFailure('invalid', NO_ORDER)
  const capability = await fetchPaymentCapability()
  const { expectedFundsScope } = request
  if (expectedFundsScope && expectedFundsScope !== capability.fundsScope) {
    return paymentFailure('blocked_by_env', '支付环境已切换，请刷新页面后重新确认支付。')
  }
  if (!road.isOpen(capability)) return paymentFailure('blocked_by_env', road.unavailable)
  if (isGone(request)) return left(road.left)
  const { channel } = road
  const body = {
    channel,
    expectedFundsScope: channel ? capability.fundsScope : expectedFundsScope,
    expectedAmountMinor: request.expectedAmountMinor,
    expectedPaymentId: request.expectedPaymentId,
    expectedRetryPackageId: request.expectedRetryPackageId,
    expectedRetryPoints: request.expectedRetryPoints,
    expectedFailedPaymentId: request.expectedFailedPaymentId,
  }
  try {
    request.onCheckoutRequest?.()
    const path = orderPath(request.orderId, channel ? '/checkout' : '/sandbox-checkout')
    const { data } = await getConsumerApiClient().request(path, { method: 'POST', body: JSON.stringify(body) })
    const answer = isObjectRecord(data) ? data : {}
    return isExpected(request, answer)
      ? { ok: true, answer, capability }
      : paymentFailure('unknown-outcome', '原支付记录已变化，请刷新订单。', 'check-order')
  } catch (error) {
    return road.mapError(error)
  }
}

const isExpected = ({ orderId, expectedPaymentId }: PointOrderCheckoutRequest, answer: Wire): boolean =>
  !expectedPaymentId || (answer.orderId === orderId.trim() && answer.paymentId === expectedPaymentId)

function walletRoad(channel: WalletProvider): Road {
  const { payment } = WALLETS[channel]
  return {
    channel,
    unavailable: `当前环境未开通${payment}，未扣款、未发放积分。`,
    left: refusalsOf(channel).left,
    isOpen: (capability) => capability.paymentEnabled && paymentChannelOf(capability, channel)?.paymentEnabled === true,
    mapError: (error) => mapCheckoutError(error, `${payment}暂不可用，未扣款、未发放积分。`),
  }
}

/** Why no wallet was opened. Without a text of its own, the order says how it stands. */
function explainHandOff(refusal: HandOffRefusal, provider: WalletProvider, answer: Wire): PaymentOutcome {
  const refusals = refusalsOf(provider)
  if (refusal === 'unprepared') {
    return refusals.unprepared ? left(refusals.unprepared) : outcomeFromPointOrder(answer)
  }
  if (refusal === 'other-funds') return left(refusals.otherFunds)
  if (refusal === 'missing') return paymentFailure('blocked_by_env', refusals.app)
  return refusal === 'busy' ? left('仍有一笔支付等待确认，请先在订单记录中核验。') : left()
}

async function checkoutInWallet(provider: WalletProvider, request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  const orderId = request.orderId.trim()
  if (!orderId) return paymentFailure('invalid', NO_ORDER)
  if (!isWalletPaymentClient()) return paymentFailure('blocked_by_env', refusalsOf(provider).client)
  const isSameBuyer = captureSessionCurrency()
  let word: WalletWord | null = null
  const recoveryAction = (): RecoveryAction => (word === 'maybe-paid' ? 'observe-order' : 'check-order')

  async function ask(): Promise<OrderStanding<PaymentOutcome>> {
    const { attempt, serverTerminal, paymentId } = await reconcilePointOrder(orderId, recoveryAction())
    // The wallet's word counts only once the server has answered, and knows of no end.
    const isGivenUp = word === 'given-up' && !attempt.ok && !serverTerminal
    // A failed payment that its buyer makes anew is no end.
    const isRetried = !attempt.ok && paymentId !== null && paymentId === request.expectedFailedPaymentId
    return {
      outcome: isGivenUp ? left('本次付款已取消，可查看原订单。') : attempt,
      hasEnded: serverTerminal && !isRetried,
    }
  }

  async function open(): Promise<OrderStanding<PaymentOutcome> | null> {
    const sent = await sendCheckout(request, walletRoad(provider))
    if (!sent.ok) return { outcome: request.expectedPaymentId ? withoutAssurance(sent) : sent, hasEnded: false }
    const { answer, capability } = sent
    if (hasEnded(answer)) return { outcome: outcomeFromPointOrder(answer), hasEnded: true }
    const { clientAction } = answer
    const { fundsScope } = capability
    const isActive = (): boolean => !isGone(request) && isSameBuyer()
    const end = await handOffOrder({ provider, clientAction, fundsScope, isActive })
    if ('refusal' in end) return { outcome: explainHandOff(end.refusal, provider, answer), hasEnded: false }
    ;({ word } = end)
    return null
  }

  try {
    // The order's own page opens next, and follows it at each visit. Somebody else's order is nobody's to ask for.
    return (await payInApp({ orderId, ask, open, ended: null })) ?? left()
  } catch {
    return unanswered(recoveryAction())
  }
}

export const checkoutPointOrderWechat = (request: PointOrderCheckoutRequest): Promise<PaymentOutcome> =>
  checkoutInWallet('wechat', request)
export const checkoutPointOrderAlipay = (request: PointOrderCheckoutRequest): Promise<PaymentOutcome> =>
  checkoutInWallet('alipay', request)

/** Test funds of the server's own: no wallet is opened. */
export async function checkoutPointOrderSandbox(request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  const sent = await sendCheckout(request, {
    unavailable: '当前环境未配置支付 Provider，未扣款、未发放积分。',
    left: '页面已离开，请在订单记录中核验支付状态。',
    isOpen: ({ mode, paymentEnabled }) => mode === 'sandbox' && paymentEnabled,
    mapError: mapSandboxCheckoutError,
  })
  return sent.ok ? outcomeFromPointOrder(sent.answer, 'observe-order') : sent
}

export const checkoutPointOrder = (
  route: WalletProvider | 'sandbox',
  request: PointOrderCheckoutRequest,
): Promise<PaymentOutcome> =>
  route === 'sandbox' ? checkoutPointOrderSandbox(request) : checkoutInWallet(route, request)

/** Has the server ask the provider what became of a payment. `serverTerminal`: its order has ended. Fails while it can't be asked. */
export async function reconcilePointOrder(orderId: string, recoveryAction: RecoveryAction = 'check-order') {
  const answer = await askProvider(orderPath(orderId))
  const order = decodePointOrder(answer)
  const { state = '', paymentState, paymentId = null } = order.ok ? order.data : {}
  return {
    attempt: outcomeFromPointOrder(answer, recoveryAction),
    serverTerminal: [state, paymentState ?? ''].some((one) => ENDED.includes(one)),
    paymentId,
  }
}

const unanswered = (recoveryAction: RecoveryAction): PaymentFailure =>
  paymentFailure('unknown-outcome', '支付结果确认中，请稍后在订单记录核验，未确认前不会重复扣款。', recoveryAction)

/** `unavailable`: this person can't read it any more. `isGone`: the server doesn't know it, so nobody can have paid it. */
export async function fetchPointOrder(
  orderId: string,
  isReconciling = false,
): Promise<{ ok: true; data: PointOrder } | { ok: false; unavailable: boolean; isGone?: boolean }> {
  const id = orderId.trim()
  if (!id) return { ok: false, unavailable: true }
  async function ask(): Promise<PointOrder> {
    const path = orderPath(id)
    const order = decodePointOrder(
      isReconciling ? await askProvider(path) : (await getConsumerApiClient().request(path)).data,
    )
    // Nobody knows then whether it was paid: a check has failed.
    if (!order.ok || order.data.orderId !== id) throw new Error('point_order_unread')
    return order.data
  }
  try {
    return { ok: true, data: await (isReconciling ? noteCheck(id, ask) : ask()) }
  } catch (error) {
    const status = failureFacts(error).status
    return { ok: false, unavailable: [401, 403, 404].includes(status ?? 0), isGone: status === 404 }
  }
}
