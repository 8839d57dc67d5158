import * as v from 'valibot'
import { isAccessRefused } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { sendOnce } from '@/api/send-once'
import { decode, filledText, positiveInteger, readableEntries } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { askProvider, isOrderGone } from '../payments/ask-provider'
import { orderInAnswer } from '../payments/order-payment'
import { isPromotionOver, isPromotionPayable } from './promotion-note'

const packageSchema = v.pipe(
  v.object({ packageId: filledText('packageId'), exposureCommitment: positiveInteger, priceCnyMinor: positiveInteger }),
  v.transform(({ packageId, exposureCommitment, priceCnyMinor }) => ({
    id: packageId,
    amountMinor: priceCnyMinor,
    exposure: exposureCommitment,
  })),
)
const packagesSchema = v.object({
  items: v.optional(readableEntries(packageSchema), []),
  promotionPaymentEnabled: v.optional(v.unknown()),
})

/** So many views more for a work, for so much in fen. */
export type PromotionPackage = Readonly<v.InferOutput<typeof packageSchema>>
export interface PromotionPackageList {
  /** The cheapest stands first. */
  packages: PromotionPackage[]
  paymentEnabled: boolean
}

/** Throws as the request does. */
export async function listPromotionPackages(): Promise<PromotionPackageList> {
  const { data } = await getConsumerApiClient().request('/api/v1/promotion-packages')
  const { items: packages, promotionPaymentEnabled } = decode(packagesSchema, data ?? {})
  packages.sort((one, other) => one.amountMinor - other.amountMinor)
  return { packages, paymentEnabled: promotionPaymentEnabled === true }
}

export interface PromotionOrderRequest {
  releaseId: string
  packageId: string
  /** The same key gives the same order, however often it is sent. */
  idempotencyKey: string
  /** It is paid later, in a checkout. */
  deferPayment: boolean
}

export type PromotionOrderCreation =
  | { ok: true; orderId: string; state: 'reserved' | 'paid'; message: string }
  | {
      ok: false
      /**
       * "invalid": there is no order. "forbidden": not now, and an earlier try under the same key may have made one.
       * After "unknown" there may be one, which the same key finds.
       */
      kind: 'invalid' | 'forbidden' | 'provider-unavailable' | 'unknown'
      /** The order that the server has named, and how it stands. */
      orderId?: string
      state?: string
      message: string
    }

/** Never fails. */
export async function createPromotionOrder(request: PromotionOrderRequest): Promise<PromotionOrderCreation> {
  const { releaseId, packageId, idempotencyKey, deferPayment } = request
  if (!releaseId.trim() || !packageId.trim() || idempotencyKey.trim().length < 8) {
    return { ok: false, kind: 'invalid', message: '助推请求信息不完整。' }
  }
  const wish = { releaseId, packageId, idempotencyKey }
  const body = JSON.stringify({ ...wish, ...(deferPayment && { deferPayment }) })
  const send = async () =>
    (await getConsumerApiClient().request('/api/v1/promotion-orders', { method: 'POST', body })).data
  const outcome = await sendOnce({ key: idempotencyKey, send })
  if (outcome.kind === 'done') return readCreation(outcome.data, wish)
  const doubt = isAccessRefused(outcome.error) ? 'forbidden' : 'unknown'
  const kind = outcome.kind === 'refused' ? 'invalid' : doubt
  return { ok: false, kind, message: '助推订单创建失败，未展示曝光成功。' }
}

function readCreation(answer: unknown, wish: Readonly<Record<string, string>>): PromotionOrderCreation {
  const order = orderInAnswer(answer)
  const isOwn = isObjectRecord(order) && Object.entries(wish).every(([name, value]) => order[name] === value)
  if (!isOwn || typeof order.orderId !== 'string' || typeof order.state !== 'string') {
    return { ok: false, kind: 'unknown', message: '助推订单结果无法确认，未展示成功。' }
  }
  const { orderId, state } = order
  if (state === 'reserved') return { ok: true, orderId, state, message: '助推订单已创建并预留积分。' }
  if (state === 'paid') return { ok: true, orderId, state, message: '助推订单已支付。' }
  if (state === 'provider_unavailable') {
    const message = '助推订单已保留积分；曝光 Provider 不可用，未伪造曝光。'
    return { ok: false, kind: 'provider-unavailable', orderId, state, message }
  }
  return { ok: false, kind: 'unknown', orderId, state, message: `助推订单状态：${state}。` }
}

export interface PromotionStanding {
  /** "over": nothing can be paid for it any more. "unknown": nobody could look, or only newer versions know how it stands. */
  standing: 'open' | 'paid' | 'over' | 'unknown'
  /** What it costs, where the server says so. */
  amountMinor?: number
}

function standingOf({ state, payment }: Readonly<Record<string, unknown>>): PromotionStanding['standing'] {
  if (isPromotionOver(state)) return 'over'
  if (state === 'paid' || (isObjectRecord(payment) && payment.captured === true)) return 'paid'
  return isPromotionPayable(state) ? 'open' : 'unknown'
}

/** How an earlier order stands, once the server has asked the provider about it. Never fails. */
export async function readPromotionStanding(orderId: string): Promise<PromotionStanding> {
  try {
    const order = orderInAnswer(await askProvider(`/api/v1/promotion-orders/${encodeURIComponent(orderId)}`))
    if (!isObjectRecord(order) || order.orderId !== orderId || typeof order.state !== 'string') {
      return { standing: 'unknown' }
    }
    const { priceCnyMinor } = isObjectRecord(order.packageSnapshot) ? order.packageSnapshot : {}
    return { standing: standingOf(order), ...(typeof priceCnyMinor === 'number' && { amountMinor: priceCnyMinor }) }
  } catch (error) {
    return { standing: isOrderGone(error) ? 'over' : 'unknown' }
  }
}
