/*
 * Describes the shape of a sponsorship order and turns one into what its sponsor reads. The schema
 * is lenient, so states and fields that the app doesn't know pass through it. The refund still due
 * decides, together with the state, whether an order counts as open, and from that follow its
 * tone, the label of its check button and the answer to a check. The functions keep no state and
 * work from the order they are given.
 */
import * as v from 'valibot'
import { formatPaymentTime, formatYuan } from '../payments/money-texts'
import { validOrderNo } from '../payments/order-details'
import { isWalletProvider, WALLETS } from '../payments/wallets'

/**
 * Null and a missing field are both accepted, so readers have to handle either.
 */
const text = v.nullish(v.string())
const count = v.nullish(v.number())

/** What somebody has paid towards the making of a story, as the server sends it. */
export const sponsorshipOrderSchema = v.looseObject({
  orderId: v.string(),
  orderNo: text,
  storyTitle: text,
  state: text,
  amountMinor: v.number(),
  createdAt: text,
  paidAt: text,
  refundedAt: text,
  channel: text,
  payment: v.nullish(v.looseObject({ channel: text, fundsScope: text })),
  /** In fen: what the author's bill was lowered by, what went back, what has to go back in all, what a dispute took. */
  usedMinor: count,
  refundedMinor: count,
  refundDueMinor: count,
  chargebackMinor: count,
  canResume: v.nullish(v.boolean()),
  clientAction: v.nullish(v.record(v.string(), v.unknown())),
})
/**
 * `state` is a plain string here, not a fixed set: comparisons with it need a fallback for values
 * that are new.
 */
export type SponsorshipOrder = Readonly<v.InferOutput<typeof sponsorshipOrderSchema>>

const WAITING = '支付结果确认中'
const STATE_LABELS: ReadonlyMap<unknown, string> = new Map([
  ['paid', '赞助成功'],
  ['failed', '支付未成功'],
  ['refund_review', '待人工处理退款'],
  ['refunding', '赞助金退款中'],
  ['refunded', '赞助金已原路退回'],
  ['chargeback', '已冲正'],
])
/**
 * An unknown or missing state reads as still being confirmed, rather than as paid or failed.
 */
export const sponsorshipStateLabel = ({ state }: SponsorshipOrder): string => STATE_LABELS.get(state) ?? WAITING

const isRefunding = ({ state }: SponsorshipOrder): boolean => state === 'refunding' || state === 'refund_review'

/** What the sponsor still gets back, in fen. */
export function sponsorshipRefundDue(order: SponsorshipOrder): number {
  // Other states owe nothing, whatever the amounts in the order say.
  if (!isRefunding(order) && order.state !== 'chargeback') return 0
  // With 5000 due and 2000 returned, 3000 is left. Missing amounts count as 0, and a return above
  // what was due doesn't go negative.
  return Math.max(0, (order.refundDueMinor ?? 0) - (order.refundedMinor ?? 0))
}

/**
 * A refund state is enough by itself, even with no amount known. A chargeback has to have money
 * left to return.
 */
const awaitsRefund = (order: SponsorshipOrder): boolean => isRefunding(order) || sponsorshipRefundDue(order) > 0

/** It may still change by itself. */
export const isSponsorshipOrderOpen = (order: SponsorshipOrder): boolean =>
  order.state === 'pending' || order.state === 'unknown' || awaitsRefund(order)

/**
 * Takes any value, since channels come from the server as free text. One it doesn't know gives an
 * empty label, and the row for it disappears.
 */
export function paymentChannelLabel(channel: unknown): string {
  if (isWalletProvider(channel)) return WALLETS[channel].label
  return channel === 'sandbox' ? '沙箱支付' : ''
}
/**
 * The channel of the order itself goes first; the one within the payment steps in when that is
 * null or missing.
 */
export const sponsorshipChannelLabel = ({ channel, payment }: SponsorshipOrder): string =>
  paymentChannelLabel(channel ?? payment?.channel)

export const sponsorshipCheckLabel = (order: SponsorshipOrder): string =>
  awaitsRefund(order) ? '查询退款进度' : '查询支付结果'

/** What its sponsor hears who has asked. Where the order has ended, it says so itself. */
export function sponsorshipCheckAnswer(order: SponsorshipOrder): string {
  // An ended order gets no answer, so callers have to expect an empty string.
  if (!isSponsorshipOrderOpen(order)) return ''
  return awaitsRefund(order) ? '退款正在处理中，请稍后再查询。' : '暂未收到支付结果，请稍后再查询。'
}

export interface SponsorshipOrderDisplay {
  title: string
  status: string
  tone: 'success' | 'pending' | 'neutral'
  orderNo: string | null
  description: string
  rows: { label: string; value: string }[]
}

const SHORT_LABELS: ReadonlyMap<unknown, string> = new Map([
  ['paid', '已赞助'],
  ['refunded', '已退款'],
  ['failed', '支付失败'],
])
const DESCRIPTIONS: ReadonlyMap<unknown, string> = new Map([
  ['paid', '用于作品承制费抵扣'],
  ['failed', '本次支付未完成'],
  ['refund_review', '待人工处理退款'],
  ['refunding', '正在退款'],
  ['refunded', '赞助金已原路退回'],
])

function descriptionOf(order: SponsorshipOrder): string {
  if (order.state !== 'chargeback') return DESCRIPTIONS.get(order.state) ?? '等待支付结果'
  // With 100 due and 100 returned the dispute is closed; with nothing returned, 100 is still to
  // come.
  return sponsorshipRefundDue(order) > 0 ? '已冲正，尚有款项待退' : '支付争议冲正已入账'
}

function toneOf(order: SponsorshipOrder): SponsorshipOrderDisplay['tone'] {
  // Paid comes first. After that the tone depends on whether the order is open, so a chargeback is
  // pending until its money is back.
  if (order.state === 'paid') return 'success'
  return isSponsorshipOrderOpen(order) ? 'pending' : 'neutral'
}

export function describeSponsorshipOrder(order: SponsorshipOrder): SponsorshipOrderDisplay {
  const { storyTitle, refundedMinor, refundedAt } = order
  const orderNo = validOrderNo(order.orderNo)
  const paidAt = formatPaymentTime(order.paidAt)
  // Zero gives null like a missing amount does, so no row says ¥0.00.
  const money = (fen: number | null | undefined): string | null => (fen ? formatYuan(fen) : null)
  // The order here is the order on screen. A row without a value is dropped at the end, so facts
  // can be listed without checking each one first.
  const rows: [label: string, value: string | null][] = [
    ['订单号', orderNo],
    paidAt ? ['支付时间', paidAt] : ['创建时间', formatPaymentTime(order.createdAt)],
    ['支付方式', sponsorshipChannelLabel(order)],
    ['已抵扣承制费', money(order.usedMinor)],
    ['已退款金额', money(refundedMinor)],
    ['退款时间', refundedMinor ? formatPaymentTime(refundedAt) : null],
    ['退回方式', refundedMinor ? '原支付渠道' : null],
    ['待退款金额', money(sponsorshipRefundDue(order))],
    ['支付争议冲正金额', money(order.chargebackMinor)],
  ]
  return {
    title: storyTitle ? `赞助《${storyTitle}》` : '故事赞助',
    status: SHORT_LABELS.get(order.state) ?? sponsorshipStateLabel(order),
    tone: toneOf(order),
    orderNo,
    description: descriptionOf(order),
    rows: rows.flatMap(([label, value]) => (value ? [{ label, value }] : [])),
  }
}
