/*
 * Sends a request for a points order and sorts what comes back into a created order, a refusal or
 * an unknown outcome. Errors don't reach the caller as exceptions: explainRefusal turns them into
 * results. The caller keeps track of whether the same request went out before, as that changes how
 * an error is read.
 */
import { failureFacts, isOutcomeUnknown, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { decodePointOrder, type PointOrder } from '../../payments/point-order'
import { isNeverCheckedOut } from '../../payments/point-order-status'

export interface CreateOrderRequest {
  packageId: string
  /** The same key gives the same order, however often it is sent. */
  idempotencyKey: string
  /** For an order in place of a failed one. */
  replacesFailedOrderId?: string
  expectedFailedPaymentId?: string
  expectedAmountMinor?: number
  expectedPoints?: number
}

export type CreatedOrder =
  | { ok: true; order: PointOrder; isUnpaid: boolean }
  | { ok: false; kind: 'refused' | 'unknown' | 'observe-original' | 'offer-changed'; message: string }

const UNCONFIRMED = {
  ok: false,
  kind: 'unknown',
  message: '下单结果尚未确认。继续支付时会先核对这笔订单。',
} as const

/** `wasSent`: the same request was sent before, and got no answer. */
export async function createPointOrder(request: CreateOrderRequest, wasSent: boolean): Promise<CreatedOrder> {
  try {
    const body = JSON.stringify(request)
    const { data } = await getConsumerApiClient().request('/api/v1/point-orders', { method: 'POST', body })
    const order = decodePointOrder(data)
    // The server did answer, so an order may exist even though it can't be read; calling this
    // refused would be wrong.
    if (!order.ok) return UNCONFIRMED
    const isNew = order.data.state === 'created' && isNeverCheckedOut(order.data)
    // Needs an explicit false: a missing pointsGranted leaves the order not known to be unpaid.
    const isUnpaid = isNew && isObjectRecord(data) && data.pointsGranted === false
    return { ok: true, order: order.data, isUnpaid }
  } catch (error) {
    return explainRefusal(error, request.replacesFailedOrderId !== undefined, wasSent)
  }
}

function explainRefusal(error: unknown, isReplacement: boolean, wasSent: boolean): CreatedOrder {
  const { serverCode } = failureFacts(error)
  // These two codes have a meaning of their own only for a replacement; otherwise they fall
  // through to the general test.
  if (isReplacement && serverCode === 'payment_retry_unavailable') {
    return { ok: false, kind: 'observe-original', message: '原订单状态已变化，请查看订单。' }
  }
  if (isReplacement && serverCode === 'payment_amount_mismatch') {
    return { ok: false, kind: 'offer-changed', message: '套餐已更新，请重新核对价格和积分。' }
  }
  // "Not now" says nothing of an earlier try.
  const isRefused = wasSent ? isRefusal(error) : !isOutcomeUnknown(error)
  return isRefused ? { ok: false, kind: 'refused', message: '订单暂时无法创建，请确认积分套餐后重试。' } : UNCONFIRMED
}
