/*
 * Creates, finds, reads and cancels production orders over the consumer API, and turns replies and
 * errors into results a page can show. When the answer to a request is lost, creating reports
 * unknown, looking up throws, and cancelling reads the order again. The submission's idempotency
 * key links creating and looking up, so an order whose making is in doubt can be found by the same
 * key.
 */
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import type { FactRow } from '../payments/order-details'
import { isOrderAccessLost } from '../payments/order-payment'
import type { ProductionSubmission } from './production-submissions'
import { isAmount, isProductionOrderCancelled, productionPendingAmount, productionPriceRows } from './production-terms'

/** Where they are sold. */
export const PRODUCTION_SALE = 'pages/me/pro-production-purchase'
const ORDERS = '/api/v1/production-orders'
const pathOf = (orderId: string): string => `${ORDERS}/${encodeURIComponent(orderId)}`
/**
 * Used when a caller has no page that could be left.
 */
const always = (): boolean => true

type Refusal = 'invalid' | 'unknown' | 'source-changed' | 'access-lost' | 'price-changed' | 'unavailable'
export type CreateProductionOrderResult =
  | { ok: true; orderId: string; state: string; message: string }
  | { ok: false; kind: Refusal; message: string }
  /** Another order for the story stands in the way. */
  | { ok: false; kind: 'pending-order'; message: string; orderId?: string }

const failed = (kind: Refusal, message: string) => ({ ok: false, kind, message }) as const
const UNAVAILABLE = failed('unavailable', '订单暂时无法创建，请核对故事版本和报价后重试。')
const GONE = failed('source-changed', '所选故事版本已不可承制，请重新选择。')

/**
 * Looked up before the kind of error is judged, so a listed code wins over the general answer.
 */
const REFUSALS: ReadonlyMap<string | undefined, CreateProductionOrderResult> = new Map([
  ['source_version_changed', failed('source-changed', '故事版本已更新，请刷新后重新选择。')],
  ['payment_environment_mismatch', failed('price-changed', '支付环境已更新，请核对最新报价后再购买。')],
  ['payment_amount_mismatch', failed('price-changed', '报价已更新，请核对后再下单。')],
  ['production_client_upgrade_required', failed('unavailable', '请更新应用后再购买专业承制服务。')],
  ...['invalid_amount', 'invalid_buyer', 'invalid_idempotency_key', 'source_estimate_missing', 'validation_error'].map(
    (code) => [code, UNAVAILABLE] as const,
  ),
])

/**
 * The order of the checks matters. A missing version comes as a 404, which the access check would
 * claim, so its codes are tested first. An unlisted error counts as unavailable when the server
 * refused, and otherwise as unknown, since the order may have been made.
 */
function explainOrder(error: unknown): CreateProductionOrderResult {
  const { serverCode = '', details } = failureFacts(error)
  if (serverCode === 'source_version_not_found' || serverCode === 'source_version_not_published') return GONE
  if (isOrderAccessLost(error)) return failed('access-lost', '这部故事的承制报价已不可访问。')
  if (serverCode === 'production_payment_pending') {
    const orderId = details?.orderId.trim() ? details.orderId : undefined
    return { ok: false, kind: 'pending-order', message: '这部故事已有待处理的承制订单。', orderId }
  }
  const unknown = failed('unknown', '订单创建结果暂未确认，请查询订单状态。')
  return REFUSALS.get(serverCode) ?? (isRefusal(error) ? UNAVAILABLE : unknown)
}

/** Makes an unpaid order. The same submission is the same order, however often it is sent. Never fails. */
export async function createProductionOrder(
  submission: ProductionSubmission,
  isActive = always,
): Promise<CreateProductionOrderResult> {
  // The trimmed key is both checked and sent: ' abc1234 ' has 7 characters left and is refused
  // before any request.
  const idempotencyKey = submission.idempotencyKey.trim()
  const { buyerId, packageId, sourceVersionId, requirements, deferPayment } = submission
  const { expectedFundsScope, pricingRevision, quoteToken, expectedAmountMinor } = submission
  if (!packageId.trim() || !sourceVersionId.trim() || idempotencyKey.length < 8) {
    return failed('invalid', '请选择故事和承制套餐。')
  }
  // This call sends nothing, yet it can't rule out that an earlier one with the same key made the
  // order.
  if (!isActive()) return failed('unknown', '请在承制订单中查看订单状态。')
  const body = {
    buyerId,
    expectedFundsScope,
    packageId,
    sourceVersionId,
    requirements,
    idempotencyKey,
    deferPayment,
    pricingRevision,
    quoteToken,
    expectedAmountMinor,
  }
  try {
    const { data } = await getConsumerApiClient().request(ORDERS, { method: 'POST', body: JSON.stringify(body) })
    // A reply that isn't an object gives {} and so ends as unknown, like one without an id or a
    // state.
    const { orderId, state } = isObjectRecord(data) ? data : {}
    return typeof orderId === 'string' && orderId && typeof state === 'string' && state
      ? { ok: true, orderId, state, message: '承制订单已创建。' }
      : failed('unknown', '承制订单结果未知，请查询订单列表。')
  } catch (error) {
    return explainOrder(error)
  }
}

/** The order that came of a submission; null when none did. Fails when that can't be known. */
export async function findProductionOrderByIdempotencyKey(key: string): Promise<string | null> {
  try {
    const { data } = await getConsumerApiClient().request(
      withQuery(`${ORDERS}/by-idempotency`, { idempotencyKey: key }),
    )
    const { orderId } = isObjectRecord(data) ? data : {}
    // Lands in the catch below and is thrown on from there, so a strange reply doesn't read as the
    // absence of an order.
    if (typeof orderId !== 'string' || !orderId.trim()) throw new Error('invalid_production_order_lookup')
    return orderId
  } catch (error) {
    const { status, serverCode } = failureFacts(error)
    // Both are needed: a 404 for another reason says nothing of the order, and null would tell the
    // caller that none exists.
    const isNone = status === 404 && serverCode === 'order_not_found'
    if (isNone) return null
    throw error
  }
}

export interface ProductionOrderStatus {
  orderId: string
  state: string
  /**
   * True just for a literal true from the server; a missing or other value gives false.
   */
  cancellationConfirmed: boolean
  paymentId: string | null
  lastReason: string | null
  packageTitle: string | null
  /** In fen. */
  amountMinor: number | null
  /** What the buyer still has to pay, or to confirm when it is 0. */
  pendingAmountMinor: number | null
  priceRows: FactRow[]
}

/**
 * Trims for the test alone; the text is returned with its spaces.
 */
const textOrNull = (value: unknown): string | null => (typeof value === 'string' && value.trim() ? value : null)

/** Null when it can't be read. */
export async function readProductionOrderStatus(orderId: string): Promise<ProductionOrderStatus | null> {
  if (!orderId.trim()) return null
  try {
    const { data } = await getConsumerApiClient().request(pathOf(orderId))
    const order = isObjectRecord(data) ? data : {}
    const { orderId: id, state, paymentId, packageSnapshot } = order
    // Without an id and a state the whole order is unreadable. Missing terms weigh less: the
    // amount becomes null and the rest is still given.
    if (typeof id !== 'string' || typeof state !== 'string') return null
    const terms = isObjectRecord(packageSnapshot) ? packageSnapshot : {}
    return {
      orderId: id,
      state,
      cancellationConfirmed: order.cancellationConfirmed === true,
      paymentId: textOrNull(paymentId),
      lastReason: textOrNull(order.lastReason),
      packageTitle: textOrNull(terms.title),
      amountMinor: isAmount(terms.priceCnyMinor) ? terms.priceCnyMinor : null,
      pendingAmountMinor: productionPendingAmount(state, paymentId, terms),
      priceRows: productionPriceRows(terms),
    }
  } catch {
    return null
  }
}

/** True once the order is known to be cancelled, also when the answer was lost. Fails only when it can't be reached any more. */
export async function cancelProductionOrder(
  orderId: string,
  reason: 'expired_production_quote' | 'buyer_cancelled',
  isActive = always,
): Promise<boolean> {
  if (!isActive()) return false
  const body = JSON.stringify({ reason, expectedState: 'awaiting_payment' })
  try {
    const { data } = await getConsumerApiClient().request(`${pathOf(orderId)}/cancel`, { method: 'POST', body })
    // A reply about another order counts as not cancelled, whatever its state.
    return isObjectRecord(data) && data.orderId === orderId && isProductionOrderCancelled(data)
  } catch (error) {
    // Without access a second reading would fail as well, so the error goes to the caller. After
    // other errors the order's own state decides, unless the page has been left, which gives false
    // without asking.
    if (isOrderAccessLost(error)) throw error
    return isActive() && isProductionOrderCancelled(await readProductionOrderStatus(orderId))
  }
}
