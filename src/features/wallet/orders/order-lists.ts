import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { isOrderAccessLost } from '../payments/order-payment'
import {
  toHotPromoOrderItem,
  toPointOrderItem,
  toProductionOrderItem,
  type OrderKind,
  type OrderListItem,
} from './order-item'

interface OrderList {
  /** On its tab. */
  label: string
  heading: string
  /** In place of orders that nobody has placed. */
  empty: string
  /** What was bought, below an order's title. */
  service: string
  path: string
  toItem(record: unknown): OrderListItem | null
  detailUrl(id: string): string
}

/** What somebody can buy, in the order of the tabs. */
export const ORDER_LISTS: Readonly<Record<OrderKind, OrderList>> = {
  points: {
    label: '积分订单',
    heading: '积分购买订单',
    empty: '购买积分后，可在这里查看订单。',
    service: '积分购买',
    path: '/api/v1/point-orders',
    toItem: toPointOrderItem,
    detailUrl: (orderId) => withQuery('/pages/me/points-success', { orderId }),
  },
  'hot-promo': {
    label: '上热门',
    heading: '上热门订单',
    empty: '购买上热门服务后，可在这里查看订单。',
    service: '作品推广服务',
    path: '/api/v1/promotion-orders',
    toItem: toHotPromoOrderItem,
    detailUrl: (id) => withQuery('/pages/me/hot-promo-order-detail', { id }),
  },
  production: {
    label: '承制订单',
    heading: '专业承制订单',
    empty: '购买专业承制服务后，可在这里查看进度。',
    service: '专业承制服务',
    path: '/api/v1/production-orders',
    toItem: toProductionOrderItem,
    detailUrl: (id) => withQuery('/pages/me/production-order-detail', { id }),
  },
}

const PAGE_SIZE = 20

const pageSchema = v.object({
  items: v.array(v.unknown()),
  nextCursor: v.nullish(v.pipe(v.string(), v.regex(/^[\w-]{1,512}$/)), null),
})

export interface OrderPage {
  items: readonly OrderListItem[]
  nextCursor: string | null
}
export interface OrderPageFailure {
  ok: false
  /** "unavailable": this person may not read them. */
  reason: 'unavailable' | 'request-failed'
  /** What the server answered. */
  status?: number
}

/** A page that lacks one order would say that it was never placed. So it is whole, or there is none. */
function decodeOrderPage(data: unknown, toItem: (record: unknown) => OrderListItem | null): OrderPage | null {
  const page = decodeOrNull(pageSchema, data)
  const items = page?.items.flatMap((record) => toItem(record) ?? [])
  return page && items?.length === page.items.length ? { items, nextCursor: page.nextCursor } : null
}

type OrderPageReply = { ok: true; data: OrderPage } | OrderPageFailure

/** The newest orders of a kind, or those after `cursor`. Never fails. */
export async function fetchOrders(kind: OrderKind, cursor: string | null = null): Promise<OrderPageReply> {
  const { path, toItem } = ORDER_LISTS[kind]
  try {
    const { data } = await getConsumerApiClient().request(withQuery(path, { limit: PAGE_SIZE, cursor }))
    const page = decodeOrderPage(data, toItem)
    return page ? { ok: true, data: page } : { ok: false, reason: 'request-failed' }
  } catch (error) {
    const { status } = failureFacts(error)
    return { ok: false, reason: isOrderAccessLost(error) ? 'unavailable' : 'request-failed', status }
  }
}
