/*
 * Puts a promotion's lifecycle into the words and colours the buyer sees: badges, status rows, a
 * notice and the name of the tier. All of it is looked up or composed from the values passed in,
 * with no state kept. Payment, promotion and refund are worded separately, so a closed order can
 * still read as paid and refunded.
 */
import type { FactRow } from '../payments/order-details'
import type { HotPromoDisplayState, HotPromoLifecycle } from './hot-promo-lifecycle'

export type BadgeTone = 'gold' | 'brand' | 'success' | 'neutral' | 'danger'
export interface StatusBadge {
  label: string
  tone: BadgeTone
}

const BADGES: Record<HotPromoDisplayState, StatusBadge> = {
  pending_payment: { label: '待支付', tone: 'gold' },
  payment_confirming: { label: '支付确认中', tone: 'gold' },
  awaiting_boost: { label: '待助推', tone: 'brand' },
  boosting: { label: '助推中', tone: 'brand' },
  completed: { label: '已完成', tone: 'success' },
  closed: { label: '已关闭', tone: 'neutral' },
  boost_failed: { label: '助推异常', tone: 'danger' },
  unknown: { label: '状态确认中', tone: 'neutral' },
}
export const hotPromoStatusBadge = ({ displayState }: HotPromoLifecycle): StatusBadge => BADGES[displayState]

const REFUND_BADGES: Record<HotPromoLifecycle['refund']['state'], StatusBadge | null> = {
  none: null,
  pending: { label: '退款中', tone: 'gold' },
  partial: { label: '部分退款', tone: 'danger' },
  refunded: { label: '已退款', tone: 'danger' },
  failed: { label: '退款失败', tone: 'danger' },
  unknown: { label: '退款确认中', tone: 'gold' },
}
/**
 * hasRefund is asked first, so a state such as 'refunded' without it gives neither a badge nor a
 * row.
 */
export const hotPromoRefundBadge = ({ refund }: HotPromoLifecycle): StatusBadge | null =>
  refund.hasRefund ? REFUND_BADGES[refund.state] : null

/**
 * After the first three checks 'paid', 'partial' and 'refunded' remain, and all of them read as
 * paid, because the refund has its own row. Points are told before the funds scope is looked at.
 */
function paymentText({ kind, state, fundsScope }: HotPromoLifecycle['payment']): string {
  if (state === 'unpaid') return '未支付'
  if (state === 'failed') return '支付失败'
  if (state === 'pending' || state === 'unknown') return '支付确认中'
  if (kind === 'points') return '已扣积分'
  return fundsScope === 'sandbox' ? '模拟支付成功' : '已支付'
}

const BOOST_TEXTS: Record<HotPromoLifecycle['fulfillment']['state'], string> = {
  not_started: '尚未开始',
  unavailable: '服务暂不可用',
  unknown: '助推结果待确认',
  running: '助推中',
  completed: '已完成',
  failed: '助推异常',
}
/**
 * The state's own text is used only for a real and confirmed promotion. Otherwise 'completed' or
 * 'running' could be shown for something that never reached anybody.
 */
function boostText({ mode, confirmation, state }: HotPromoLifecycle['fulfillment']): string {
  if (mode !== 'real') return state === 'unknown' ? '尚未确认开始' : '真实助推未接通'
  return confirmation === 'confirmed' ? BOOST_TEXTS[state] : '助推结果待确认'
}

export function hotPromoStatusRows(lifecycle: HotPromoLifecycle): FactRow[] {
  const refund = hotPromoRefundBadge(lifecycle)
  return [
    { label: '支付状态', value: paymentText(lifecycle.payment) },
    { label: '助推状态', value: boostText(lifecycle.fulfillment) },
    ...(refund ? [{ label: '退款状态', value: refund.label }] : []),
  ]
}

/**
 * 'not_started' has no sentence, so it is treated like an order without a simulation and goes on
 * to the checks in boostNotice.
 */
const SIMULATION_NOTICES = new Map([
  ['pending', '模拟助推处理中，尚未产生真实曝光。'],
  ['succeeded', '模拟助推流程已通过，未产生真实曝光。'],
  ['failed', '模拟助推未成功，未产生真实曝光。'],
  ['unknown', '模拟助推结果待确认，未确认真实曝光。'],
])

function boostNotice({ displayState, fulfillment }: HotPromoLifecycle): string {
  const { simulation, mode, state } = fulfillment
  const simulated = SIMULATION_NOTICES.get(simulation?.state ?? '')
  if (simulated) return simulated
  // The warning is for paid orders still waiting for a promotion that isn't real. In other display
  // states it would say nothing useful.
  if (mode === 'real' || displayState !== 'awaiting_boost') return ''
  return state === 'unavailable'
    ? '真实助推服务尚未接通，订单尚未开始投放。'
    : '尚未确认真实助推开始，请以实际投放进度为准。'
}

/** What the buyer should know besides; null when there is nothing. */
export function hotPromoNotice(lifecycle: HotPromoLifecycle): string | null {
  const { payment, refund } = lifecycle
  const sentences = [
    payment.fundsScope === 'sandbox' ? '本次为模拟支付，未扣真实资金。' : '',
    boostNotice(lifecycle),
    refund.state === 'failed' ? '退款未成功，请联系客服处理。' : '',
  ]
  return sentences.join('') || null
}

/** By price in fen and viewers. */
const TIERS = new Map([
  ['500 100', '体验助推'],
  ['1000 300', '标准助推'],
  ['2000 800', '强势助推'],
])

/**
 * A label that only repeats the count is ignored, with or without the thousands separator: for
 * 1500 both '1,500 次曝光' and '1500 次曝光' are dropped.
 */
export function exposureTierLabel(exposure: number, priceMinor: number | null, told: string | null): string {
  const counted = `${exposure.toLocaleString('zh-CN')} 次曝光`
  const label = told?.trim()
  if (label && label !== counted && label !== `${exposure} 次曝光`) return label
  // Price and exposure must both match: '1000 300' is a named tier, while a null price gives 'null
  // 300' and falls back to the count.
  return TIERS.get(`${priceMinor} ${exposure}`) ?? counted
}
