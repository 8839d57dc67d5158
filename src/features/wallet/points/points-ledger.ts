/*
 * Fetches a page of the points ledger and turns it into lines ready to show. The query goes out
 * through the API client, and pageSchema decodes the answer, sending each entry through the failed
 * purchase or the posting schema. Both give the same basic fields, so a list can show them alike.
 * A broken entry is left out, while a missing list fails the whole page.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { formatLocalTime } from '@/lib/date-time'
import { filled, instant, lenientOrNull, listOrEmpty, nonEmpty, readableEntries } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { formatPointCount } from '../payments/money-texts'

/**
 * Serves both as the type and as the check on postings: a line whose code isn't listed here is
 * dropped.
 */
export const LEDGER_CATEGORY_CODES = ['purchased', 'activity', 'consumed', 'refunded', 'reset'] as const
type CategoryCode = (typeof LEDGER_CATEGORY_CODES)[number]

export type LedgerQuery = { pageSize?: number; cursor?: string | null } & (
  | { kind: 'increase'; category?: 'all' | 'activity' | 'purchased' }
  | { kind: 'consume'; category?: 'all' | 'consumed' | 'refunded' | 'reset' }
)

const integer = v.pipe(v.number(), v.safeInteger())

/** "2026/03/07 09:05" on this phone's clock. */
export const formatLedgerTime = (instant: string): string =>
  formatLocalTime(instant)?.replaceAll('-', '/') ?? '时间未知'

const SOURCES = new Map([
  ['points.reward.login', '新人登录奖励'],
  ['points.reward.watch', '观看短剧奖励'],
  ['points.reward.signup', '邀请注册奖励'],
  ['points.reward.promo', '好友首部宣发视频奖励'],
  ['points.reward.views', '短剧浏览奖励'],
  ['points.welcome_grant', '新用户欢迎积分'],
  ['points.admin_adjust', '平台活动'],
  ['development_local_ai_credit', '开发环境积分额度'],
])

/** Where points came from, or went. */
export function ledgerSourceLabel(operation: string, category: string, categoryCode: string): string {
  // A known operation wins over any category, so a refunded line of points.admin_adjust still
  // reads 平台活动.
  const source = SOURCES.get(operation)
  if (source) return source
  if (categoryCode === 'reset') return '积分重置'
  if (categoryCode === 'refunded') return '积分退款'
  // From here the category's text decides, not its code; a text that matches neither case ends as
  // 平台积分发放.
  if (category === '积分消耗') return '创作积分消耗'
  return category === '增购积分' ? '购买积分' : '平台积分发放'
}

/**
 * There is no posting behind a failed purchase, so its id is made from the order's: order o
 * becomes failed-purchase:o. The amount holds words instead of a number.
 */
const failedPurchaseSchema = v.pipe(
  v.object({
    recordType: v.literal('failedPurchase'),
    orderId: filled,
    createdAt: instant,
  }),
  v.transform(({ orderId, createdAt }) => ({
    id: `failed-purchase:${orderId}`,
    failedOrderId: orderId,
    title: '购买积分',
    amount: '支付失败',
    category: '增购积分 · 支付未成功',
    categoryCode: 'purchased' as CategoryCode,
    occurredAt: formatLedgerTime(createdAt),
  })),
)

const MINUS = '\u2212'
const postingSchema = v.pipe(
  v.object({
    postingId: v.string(),
    operation: v.string(),
    category: v.string(),
    createdAt: v.string(),
    categoryCode: v.picklist(LEDGER_CATEGORY_CODES),
    signedAmountMinor: integer,
    balanceAfterMinor: lenientOrNull(integer),
  }),
  v.transform(({ postingId, operation, category, categoryCode, signedAmountMinor, createdAt, balanceAfterMinor }) => {
    const source = ledgerSourceLabel(operation, category, categoryCode)
    // Only a negative refund takes points back: -20 is titled 退款积分回收, while +20 keeps the label of
    // its source.
    const isTakenBack = categoryCode === 'refunded' && signedAmountMinor < 0
    // The sign is written apart from the digits, which come from the absolute value: 1200 becomes
    // +1,200. Zero gets a plus.
    const sign = signedAmountMinor < 0 ? MINUS : '+'
    return {
      id: postingId,
      title: isTakenBack ? '退款积分回收' : source,
      amount: `${sign}${formatPointCount(Math.abs(signedAmountMinor))}`,
      category: isTakenBack ? '退款回收' : category,
      categoryCode,
      occurredAt: formatLedgerTime(createdAt),
      sourceLabel: operation === 'points.welcome_grant' ? '新用户免费积分赠送' : source,
      balanceAfterMinor,
    }
  }),
)

/** A line of the account, or a purchase that failed. */
export type PointsLedgerItem = Readonly<
  v.InferOutput<typeof postingSchema> | (v.InferOutput<typeof failedPurchaseSchema> & { sourceLabel?: undefined })
>

const reservationSchema = v.object({
  reservationId: v.string(),
  businessKey: v.string(),
  amountMinor: integer,
  state: v.string(),
})
/** Points that are held for something under way. */
export type PointsReservation = Readonly<v.InferOutput<typeof reservationSchema>>

/**
 * The union tries the failed purchase first, which needs its recordType. hasMore counts only when
 * it is exactly true, so a missing value or 1 means no further page.
 */
const pageSchema = v.object({
  items: readableEntries(v.union([failedPurchaseSchema, postingSchema])),
  openReservations: listOrEmpty(reservationSchema),
  nextCursor: lenientOrNull(nonEmpty),
  hasMore: v.pipe(
    v.optional(v.unknown()),
    v.transform((hasMore) => hasMore === true),
  ),
})
export type PointsLedgerPage = Readonly<v.InferOutput<typeof pageSchema>>

/** Fails with "points_ledger_invalid" when there is no list, else as the request does. */
export async function fetchPointsLedger(query: LedgerQuery): Promise<PointsLedgerPage> {
  const { kind, category = 'all', pageSize = 20, cursor } = query
  // Failed purchases belong with bought points, so they are asked for under all and purchased, but
  // not under activity or consume.
  const includeFailedPurchases = kind === 'increase' && category !== 'activity'
  const path = withQuery('/api/v1/points/ledger', {
    kind,
    includeFailedPurchases,
    category,
    sort: 'desc',
    pageSize,
    cursor: cursor ?? '',
  })
  const { data } = await getConsumerApiClient().request(path)
  // Anything but an object becomes an empty one, which has no items and so fails with the same
  // error below.
  const page = v.safeParse(pageSchema, isObjectRecord(data) ? data : {})
  if (!page.success) throw new Error('points_ledger_invalid')
  return page.output
}
