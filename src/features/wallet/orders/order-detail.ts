/*
 * Fetches one order by kind and id, fills in what the answer left out, and turns the result into a
 * detail. `loadOrderDetail` picks the path, the follow-up requests and the decoder from `KINDS`.
 * The order must arrive first, since the ids for the follow-ups come out of it. A failed follow-up
 * leaves a gap in the detail; a failed order request ends the load.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { isOrderAccessLost } from '../payments/order-payment'
import { toHotPromoDetail, type HotPromoOrderDetail } from './hot-promo-detail'
import { toProductionDetail, type ProductionOrderDetail } from './production-detail'
import type { OrderReply } from './use-order-page'

type Wire = Readonly<Record<string, unknown>>
interface OrderDetails {
  production: ProductionOrderDetail
  'hot-promo': HotPromoOrderDetail
}
export type OrderDetailItem = OrderDetails[keyof OrderDetails]

async function read(path: string, id: string): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(`${path}/${encodeURIComponent(id)}`)
  return data
}

/** The payment of an order that came without one. Another payment than the one asked for is nobody's. */
async function findPayment(order: Wire): Promise<Wire> {
  // The key counts, not its value: an order with `payment: null` has been answered and is not
  // asked about again.
  const paymentId = trimmedOr(order.paymentId)
  if ('payment' in order || !paymentId) return {}
  try {
    const payment = await read('/api/v1/payments', paymentId)
    // A payment with another id becomes `{}`, which the decoder sees as present but unusable. A
    // failed request adds no key at all, so the two cases stay distinguishable.
    return { payment: isObjectRecord(payment) && payment.paymentId === paymentId ? payment : {} }
  } catch {
    return {}
  }
}

async function findWorkTitle(order: Wire): Promise<Wire> {
  const releaseId = trimmedOr(order.releaseId)
  if ('workTitle' in order || !releaseId) return {}
  const release = await read('/api/v1/releases', releaseId).catch(() => null)
  const card = isObjectRecord(release) ? release.publicContentCard : null
  return { workTitle: isObjectRecord(card) ? card.title : null }
}

type Kinds = {
  readonly [Kind in keyof OrderDetails]: {
    path: string
    /** What the server left out of its answer. */
    findMissing(order: Wire): Promise<Wire>
    toDetail(record: unknown): OrderDetails[Kind] | null
  }
}
const KINDS: Kinds = {
  production: { path: '/api/v1/production-orders', findMissing: findPayment, toDetail: toProductionDetail },
  'hot-promo': {
    path: '/api/v1/promotion-orders',
    // Both helpers catch their own failed requests, so one refusal can't discard what the other
    // found.
    async findMissing(order) {
      const [payment, title] = await Promise.all([findPayment(order), findWorkTitle(order)])
      return { ...payment, ...title }
    },
    toDetail: toHotPromoDetail,
  },
}

/** All that the server has confirmed of one order. Never fails. */
export async function loadOrderDetail<Kind extends keyof OrderDetails>(
  kind: Kind,
  orderId: string,
): Promise<OrderReply<OrderDetails[Kind]>> {
  const id = orderId.trim()
  if (!id) return { ok: false, isGone: false }
  const { path, findMissing, toDetail }: Kinds[Kind] = KINDS[kind]
  try {
    const order = await read(path, id)
    // The additions are spread last but overwrite nothing, because each helper returns a key only
    // if the order lacks it.
    const detail = isObjectRecord(order) ? toDetail({ ...order, ...(await findMissing(order)) }) : null
    return detail ? { ok: true, data: detail } : { ok: false, isGone: false }
  } catch (error) {
    return { ok: false, isGone: isOrderAccessLost(error) }
  }
}
