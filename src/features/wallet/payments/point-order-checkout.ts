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
import {
  isFutureInstant,
  isWalletPaymentClient,
  isWechatOrderInfo,
  requestAlipayAppPayment,
  requestWechatAppPayment,
} from './wallet-hand-off'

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
  channel?: 'alipay' | 'wechat'
  unavailable: string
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
  if (isGone(request)) return left(road.channel === 'wechat' ? LEFT : '页面已离开，请在订单记录中核验支付状态。')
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

const walletRoad = (channel: 'alipay' | 'wechat', closed: string, troubled: string): Road => ({
  channel,
  unavailable: closed,
  isOpen: (capability) => capability.paymentEnabled && paymentChannelOf(capability, channel)?.paymentEnabled === true,
  mapError: (error) => mapCheckoutError(error, troubled),
})

const WECHAT = walletRoad(
  'wechat',
  '当前环境未开通微信支付，未扣款、未发放积分。',
  '微信支付暂不可用，未扣款、未发放积分。',
)
const ALIPAY = walletRoad(
  'alipay',
  '当前环境未开通支付宝支付，未扣款、未发放积分。',
  '支付宝支付暂不可用，未扣款、未发放积分。',
)

export async function checkoutPointOrderWechat(request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  if (request.orderId.trim() && !isWalletPaymentClient()) {
    return paymentFailure('blocked_by_env', '当前客户端暂不支持微信支付，未扣款、未发放积分。')
  }
  const isSameBuyer = captureSessionCurrency()
  const sent = await sendCheckout(request, WECHAT)
  if (!sent.ok) return sent
  const { answer, capability } = sent
  if (hasEnded(answer)) return outcomeFromPointOrder(answer)
  const { type, orderInfo, expiresAt, fundsScope } = isObjectRecord(answer.clientAction) ? answer.clientAction : {}
  if (type !== 'wechat_app' || !isWechatOrderInfo(orderInfo)) return unconfirmed()
  if (!isFutureInstant(expiresAt)) {
    return paymentFailure('blocked_by_env', '微信支付参数已过期，请刷新页面后重试。')
  }
  if (fundsScope !== capability.fundsScope) return unconfirmed()
  if (!(await hasPaymentProvider('wxpay'))) return paymentFailure('blocked_by_env', '当前安装包暂不支持微信支付。')
  if (isGone(request) || !isSameBuyer()) return left()
  const { resultCode } = await requestWechatAppPayment(orderInfo)
  // Somebody else is signed in by now: the order isn't theirs to ask for. Its buyer finds it by the note.
  if (!isSameBuyer()) return left()
  const { attempt } = await reconcilePointOrder(
    request.orderId,
    ['', '0'].includes(resultCode) ? 'observe-order' : 'check-order',
  )
  return attempt
}

const unconfirmed = (): PaymentFailure =>
  paymentFailure('unknown-outcome', '支付信息暂未确认，请查询订单状态。', 'check-order')

const GIVEN_UP = '6001'

export async function checkoutPointOrderAlipay(request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  const unsupported = paymentFailure('blocked_by_env', '当前暂不支持支付宝支付。')
  if (request.orderId.trim() && !isWalletPaymentClient()) return unsupported
  const isSameBuyer = captureSessionCurrency()
  const sent = await sendCheckout(request, ALIPAY)
  if (!sent.ok) return sent
  const { answer, capability } = sent
  const { type, orderString, fundsScope } = isObjectRecord(answer.clientAction) ? answer.clientAction : {}
  const hasOrder = type === 'alipay_app' && typeof orderString === 'string' && orderString.trim() !== ''
  if (hasEnded(answer) || !hasOrder) return outcomeFromPointOrder(answer)
  if (fundsScope !== capability.fundsScope) {
    const text = '订单支付环境与当前页面不一致，未唤起付款；请核验订单。'
    return paymentFailure('unknown-outcome', text, 'check-order')
  }
  if (isGone(request)) return left()
  if (!(await hasPaymentProvider('alipay'))) return unsupported
  if (isGone(request) || !isSameBuyer()) return left()
  const environment = fundsScope === 'sandbox' ? 'sandbox' : 'production'
  const { resultStatus, blockedReason } = await requestAlipayAppPayment(orderString, environment)
  if (!isSameBuyer()) return left()
  if (blockedReason === 'environment-unavailable') return unsupported
  if (blockedReason) return left('仍有一笔支付等待确认，请先在订单记录中核验。')
  const { attempt, serverTerminal, isAnswered } = await reconcilePointOrder(
    request.orderId,
    [GIVEN_UP, '4000'].includes(resultStatus) ? 'check-order' : 'observe-order',
  )
  // The wallet's word counts only once the server has answered, and knows of no end.
  const isGivenUp = resultStatus === GIVEN_UP && isAnswered && !attempt.ok && !serverTerminal
  return isGivenUp ? left('本次付款已取消，可查看原订单。') : attempt
}

/** Test funds of the server's own: no wallet is opened. */
export async function checkoutPointOrderSandbox(request: PointOrderCheckoutRequest): Promise<PaymentOutcome> {
  const sent = await sendCheckout(request, {
    unavailable: '当前环境未配置支付 Provider，未扣款、未发放积分。',
    isOpen: ({ mode, paymentEnabled }) => mode === 'sandbox' && paymentEnabled,
    mapError: mapSandboxCheckoutError,
  })
  return sent.ok ? outcomeFromPointOrder(sent.answer, 'observe-order') : sent
}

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
