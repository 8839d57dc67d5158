/*
 * Turns raw server records into the rows of the order lists. Production and promotion orders share
 * the `head` fields, while point orders go through their own decoder; each converter returns null
 * for a record it can't read, and the caller decides what that means for the page.
 * `orderStatusLabel` and `orderStatusTone` then give what to show for a row of any kind. The
 * production schema, converter and story link also serve the detail of a production order.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, lenientOrNull, trimmedOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { formatPaymentTime, formatPointCount, formatYuan, formatYuanShort } from '../payments/money-texts'
import { mayBePaid } from '../payments/order-checks'
import { validOrderNo } from '../payments/order-details'
import { decodePointOrder, type PointOrder } from '../payments/point-order'
import { describePointOrder } from '../payments/point-order-status'
import { productionStateOf } from '../production/production-states'
import { normalizeHotPromoLifecycle, type HotPromoLifecycle } from './hot-promo-lifecycle'
import { hotPromoStatusBadge, type BadgeTone } from './hot-promo-texts'

/**
 * `OrderKind` is derived from this list, so a kind added here must also get its entry in
 * `ORDER_LISTS` before the code type-checks.
 */
export const ORDER_LIST_KINDS = ['hot-promo', 'production', 'points'] as const
export type OrderKind = (typeof ORDER_LIST_KINDS)[number]
export type OrderTone = BadgeTone | 'pending'

interface OrderRow {
  id: string
  /** What people tell the support. */
  orderNo: string | null
  title: string
  amountLabel: string
  createdAt: string
}
export interface ProductionOrderItem extends OrderRow {
  kind: 'production'
  /** As people read it. */
  status: string
  tone: OrderTone
  storyTitle: string | null
}
export interface HotPromoOrderItem extends OrderRow {
  kind: 'hot-promo'
  status: string
  lifecycle: HotPromoLifecycle
}
export interface PointOrderItem extends OrderRow {
  kind: 'points'
  /** As people read it, unless it may have been paid. */
  status: string
  tone: OrderTone
  isAwaitingPayment: boolean
}
export type OrderListItem = ProductionOrderItem | HotPromoOrderItem | PointOrderItem

const anything = v.optional(v.unknown())
const snapshot = v.fallback(v.record(v.string(), v.unknown()), {})
/**
 * `orderId` and `state` must hold text, or the whole record is refused. A missing or odd
 * `orderNo`, `createdAt` or `packageSnapshot` doesn't cost the row; the converters put a fallback
 * in its place.
 */
const head = {
  orderId: filledTrimmed,
  state: filledTrimmed,
  orderNo: anything,
  createdAt: anything,
  packageSnapshot: snapshot,
}

const storySchema = v.object({
  sourceVersionId: trimmedOrNull,
  title: trimmedOrNull,
  releaseId: trimmedOrNull,
  availability: trimmedOrNull,
})
export const productionOrderSchema = v.object({
  ...head,
  sourceVersionId: trimmedOrNull,
  story: lenientOrNull(storySchema),
})
export const promotionOrderSchema = v.object(head)

export const formatOrderTime = (instant: unknown): string => formatPaymentTime(instant) ?? '时间未知'

export interface StoryLink {
  title: string
  /** Null while nobody can read it. */
  url: string | null
}

/** The story that is filmed, unless it has a newer version than the one that was ordered. */
export function productionStoryLink(
  order: Pick<v.InferOutput<typeof productionOrderSchema>, 'sourceVersionId' | 'story'>,
): StoryLink | null {
  // With 'v' ordered and a story at 'old', the result is null, so no title of a different version
  // is shown. A matching story that isn't available keeps its title but gets no url.
  const { sourceVersionId, story } = order
  if (!story?.title || !sourceVersionId || story.sourceVersionId !== sourceVersionId) return null
  const { title, releaseId, availability } = story
  const isReadable = availability === 'available' && releaseId !== null
  return { title, url: isReadable ? `/pages/consume/novel-detail?releaseId=${encodeURIComponent(releaseId)}` : null }
}

export function toProductionOrderItem(record: unknown): ProductionOrderItem | null {
  const order = decodeOrNull(productionOrderSchema, record)
  if (!order) return null
  // The snapshot's values are still unknown here, so the title is decoded on its own and has a
  // default. With an empty snapshot the amount reads '—'.
  const { title, priceCnyMinor } = order.packageSnapshot
  const { label: status, tone } = productionStateOf(order.state)
  return {
    id: order.orderId,
    kind: 'production',
    status,
    tone,
    orderNo: validOrderNo(order.orderNo),
    title: decodeOrNull(filledTrimmed, title) ?? '专业承制订单',
    storyTitle: productionStoryLink(order)?.title ?? null,
    amountLabel: formatYuan(priceCnyMinor),
    createdAt: formatOrderTime(order.createdAt),
  }
}

/** Null: nobody says what it costs. */
export function promotionAmount({ priceCnyMinor, pointsCost }: Readonly<Record<string, unknown>>): string | null {
  // A price in money wins only when above zero. `{ priceCnyMinor: 0, pointsCost: 1200 }` therefore
  // falls through to '1,200 积分', and a zero price without points gives null.
  if (Number.isSafeInteger(priceCnyMinor) && Number(priceCnyMinor) > 0) return formatYuan(priceCnyMinor)
  return Number.isSafeInteger(pointsCost) ? `${formatPointCount(pointsCost)} 积分` : null
}

export function toHotPromoOrderItem(record: unknown): HotPromoOrderItem | null {
  const order = decodeOrNull(promotionOrderSchema, record)
  // The lifecycle is read from the raw record, because the decoded order has kept just the fields
  // of `head`. `status` stays the server's raw state; the label people see comes from the
  // lifecycle.
  if (!order || !isObjectRecord(record)) return null
  return {
    id: order.orderId,
    kind: 'hot-promo',
    status: order.state,
    orderNo: validOrderNo(order.orderNo),
    title: '上热门助推',
    lifecycle: normalizeHotPromoLifecycle(record),
    amountLabel: promotionAmount(order.packageSnapshot) ?? '—',
    createdAt: formatOrderTime(order.createdAt),
  }
}

/**
 * An amount in fen comes first, even when it is 0. Otherwise the Apple price is divided by 1000:
 * 6000 with 'CNY' gives 'CNY 6.00'. A price that is no whole number, or a currency that isn't
 * three capitals, gives '-'.
 */
function pointsAmount({ amountMinor, appleTransaction }: PointOrder): string {
  if (amountMinor !== null) return formatYuanShort(amountMinor)
  const { price = null, currency = null } = appleTransaction ?? {}
  const isPrice = Number.isSafeInteger(price) && /^[A-Z]{3}$/.test(currency ?? '')
  return isPrice ? `${currency} ${(Number(price) / 1000).toFixed(2)}` : '-'
}

export function toPointOrderItem(record: unknown): PointOrderItem | null {
  const order = decodePointOrder(record)
  const { createdAt, orderNo } = isObjectRecord(record) ? record : {}
  // A point order needs a filled `createdAt` to become a row, whereas the other two kinds fall
  // back to '时间未知' without one.
  if (!order.ok || decodeOrNull(filledTrimmed, createdAt) === null) return null
  const { label: status, isOpen, phase } = describePointOrder(order.data)
  return {
    id: order.data.orderId,
    kind: 'points',
    title: '购买积分',
    orderNo: validOrderNo(orderNo),
    status,
    tone: isOpen ? 'pending' : 'neutral',
    isAwaitingPayment: phase === 'awaiting_payment',
    amountLabel: pointsAmount(order.data),
    createdAt: formatOrderTime(createdAt),
  }
}

/**
 * `mayBePaid` is asked each time the label is read, not when the row is built, so a row already
 * loaded can change its label without another request.
 */
export function orderStatusLabel(item: OrderListItem): string {
  if (item.kind === 'hot-promo') return hotPromoStatusBadge(item.lifecycle).label
  return item.kind === 'points' && item.isAwaitingPayment && mayBePaid(item.id) ? '待确认' : item.status
}
export const orderStatusTone = (item: OrderListItem): OrderTone =>
  item.kind === 'hot-promo' ? hotPromoStatusBadge(item.lifecycle).tone : item.tone
