import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { isObjectRecord } from '@/lib/object-record'
import { hasPaymentProvider } from '@/platform/wallet-apps'
import { paymentChannelOf, type PaymentProviderCapability } from './payment-capability'
import {
  mapCheckoutError,
  mapSandboxCheckoutError,
  outcomeFromPointOrder,
  paymentFailure,
  type PaymentFailure,
  type PaymentOutcome,
  type RecoveryAction,
} from './payment-outcome'
import type { FundsScope } from './payment-record'
import { fetchPaymentCapability } from './payment-route'
import { dropUnansweredPayment, isPaymentOverdue } from './payment-wait'
import { decodePointOrder, type PointOrder } from './point-order'
import { isWalletPaymentClient } from './wallet-hand-off'
import { expiredText, readPreparedPayment, refusalsOf, WALLETS, type WalletProvider } from './wallets'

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
  if (!request.orderId.trim()) return paymentFailure('invalid', '订单标识无效。')
  const capability = await fetchPaymentCapability()
  const { expectedFundsScope } = request
  if (expectedFundsScope && expectedFundsScope !== capability.fundsScope) {
    return paymentFailure('blocked_by_env', '支付环境已切换，请刷新页面后重新确认支付。')
  }
  if (!road.isOpen(capability)) return paymentFailure('blocked_by_env', road.unavailable)
  if (road.channel && isPaymentOverdue()) await reconcilePointOrder(request.orderId)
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
    const client = getConsumerApiClient()
    request.onCheckoutRequest?.()
    const path = orderPath(request.orderId, channel ? '/checkout' : '/sandbox-checkout')
    const { data } = await client.request(path, { method: 'POST', body: JSON.stringify(body) })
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

async function checkoutInWallet(provider: WalletProvider, request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  const { app } = WALLETS[provider]
  const refusals = refusalsOf(provider)
  if (request.orderId.trim() && !isWalletPaymentClient()) return paymentFailure('blocked_by_env', refusals.client)
  const isSameBuyer = captureSessionCurrency()
  const sent = await sendCheckout(request, walletRoad(provider))
  if (!sent.ok) return sent
  const { answer, capability } = sent
  if (hasEnded(answer)) return outcomeFromPointOrder(answer)
  const prepared = readPreparedPayment(provider, answer.clientAction)
  if (!prepared) return refusals.unprepared ? left(refusals.unprepared) : outcomeFromPointOrder(answer)
  if (prepared.isExpired) return paymentFailure('blocked_by_env', expiredText(provider))
  if (prepared.fundsScope !== capability.fundsScope) return left(refusals.otherFunds)
  if (isGone(request)) return left()
  if (!(await hasPaymentProvider(app))) return paymentFailure('blocked_by_env', refusals.app)
  if (isGone(request) || !isSameBuyer()) return left()
  const word = await prepared.open()
  // Somebody else is signed in by now: the order isn't theirs to ask for. Its buyer finds it by the note.
  if (!isSameBuyer()) return left()
  if (word === 'unavailable') return paymentFailure('blocked_by_env', refusals.app)
  if (word === 'busy') return left('仍有一笔支付等待确认，请先在订单记录中核验。')
  const { attempt, serverTerminal, isAnswered } = await reconcilePointOrder(
    request.orderId,
    word === 'maybe-paid' ? 'observe-order' : 'check-order',
  )
  // The wallet's word counts only once the server has answered, and knows of no end.
  const isGivenUp = word === 'given-up' && isAnswered && !attempt.ok && !serverTerminal
  return isGivenUp ? left('本次付款已取消，可查看原订单。') : attempt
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

export interface Reconciliation {
  attempt: PaymentOutcome
  /** The server's order has ended. */
  serverTerminal: boolean
  isAnswered: boolean
}

async function askProvider(orderId: string): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(orderPath(orderId, '/reconcile'), { method: 'POST' })
  dropUnansweredPayment()
  return data
}

/** Has the server ask the provider what became of a payment. */
export async function reconcilePointOrder(
  orderId: string,
  recoveryAction: RecoveryAction = 'check-order',
): Promise<Reconciliation> {
  try {
    const data = await askProvider(orderId)
    const order = decodePointOrder(data)
    const serverTerminal =
      order.ok && [order.data.state, order.data.paymentState ?? ''].some((state) => ENDED.includes(state))
    return { attempt: outcomeFromPointOrder(data, recoveryAction), serverTerminal, isAnswered: true }
  } catch {
    const text = '支付结果确认中，请稍后在订单记录核验，未确认前不会重复扣款。'
    const attempt = paymentFailure('unknown-outcome', text, recoveryAction)
    return { attempt, serverTerminal: false, isAnswered: false }
  }
}

/** `unavailable`: this person can't read it any more. `isGone`: the server doesn't know it, so nobody can have paid it. */
export async function fetchPointOrder(
  orderId: string,
  isReconciling = false,
): Promise<{ ok: true; data: PointOrder } | { ok: false; unavailable: boolean; isGone?: boolean }> {
  const id = orderId.trim()
  if (!id) return { ok: false, unavailable: true }
  try {
    const data = isReconciling ? await askProvider(id) : (await getConsumerApiClient().request(orderPath(id))).data
    const order = decodePointOrder(data)
    return order.ok && order.data.orderId === id ? order : { ok: false, unavailable: false }
  } catch (error) {
    const status = failureFacts(error).status
    return { ok: false, unavailable: [401, 403, 404].includes(status ?? 0), isGone: status === 404 }
  }
}
