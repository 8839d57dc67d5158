/*
 * Builds the amount, the summary line and the labelled rows for the page of one promotion. It
 * decodes nothing itself: it chooses between the payment record, the points and the package price
 * in the detail, and takes the status rows from the shared texts. What isn't known is shown as a
 * dash, while the refund amount gets a row only when there is one.
 */
import { formatPointCount, formatYuan } from '../payments/money-texts'
import type { FactRow } from '../payments/order-details'
import type { HotPromoOrderDetail } from './hot-promo-detail'
import { hotPromoStatusRows } from './hot-promo-texts'

const pointsText = (count: number): string => `${formatPointCount(count)} 积分`
const PAID = ['paid', 'partial', 'refunded']
const REFUNDED = ['refunded', '已退款']

/** Only money that is known to be paid is called paid. */
function paidAmount(order: HotPromoOrderDetail, amount: string, paidPoints: string | null): string {
  const { payment, paymentRejected, promotion, lifecycle, status } = order
  // A payment record has the last word: without an amount label it gives a dash, not the package
  // price.
  if (payment) return payment.amountLabel ?? '-'
  if (paidPoints) return paidPoints
  // The price stands in only when the lifecycle or the raw order status speaks of payment. An
  // order in points whose points are unknown gets a dash, or the page would claim that yuan were
  // paid.
  const isPaid = PAID.includes(lifecycle.payment.state) || REFUNDED.includes(status)
  return isPaid && !paymentRejected && promotion.paymentKind !== 'points' ? amount : '-'
}

function refundedAmount({ payment, lifecycle }: HotPromoOrderDetail): string | null {
  const { refundedPoints, refundedMinor } = lifecycle.refund
  // The record's label comes first, then points, then fen. Null and 0 both count as no refund, so
  // neither adds a row.
  if (payment?.refundedLabel) return payment.refundedLabel
  if (refundedPoints) return pointsText(refundedPoints)
  return refundedMinor ? formatYuan(refundedMinor) : null
}

/** What the page of a promotion tells of it. */
export function describeHotPromoOrder(order: HotPromoOrderDetail) {
  const { payment, promotion, lifecycle } = order
  const amount = promotion.amount ?? '-'
  const exposure = promotion.exposure === null ? '-' : formatPointCount(promotion.exposure)
  const tier = promotion.tierLabel ?? '-'
  const isInPoints = promotion.paymentKind === 'points'
  const paidPoints = isInPoints && promotion.paidPoints !== null ? pointsText(promotion.paidPoints) : null
  const refunded = refundedAmount(order)
  const rows: FactRow[] = [
    { label: '订单号', value: order.orderNo ?? '-' },
    { label: '助推作品', value: promotion.workTitle ?? '-' },
    { label: '助推档位', value: tier },
    { label: '支付金额', value: paidAmount(order, amount, paidPoints) },
    { label: '预计曝光', value: exposure },
    { label: '支付方式', value: payment?.method ?? (paidPoints ? '积分扣付' : '-') },
    { label: '支付时间', value: payment?.paidAt ?? '-' },
    { label: '支付交易号', value: payment?.transactionNo ?? '-' },
    ...hotPromoStatusRows(lifecycle),
    ...(refunded ? [{ label: '已退款金额', value: refunded }] : []),
  ]
  // The plain tier is named by its exposure.
  const summary = tier === `${exposure} 次曝光` ? `预计曝光 ${exposure}` : `${tier} · 预计曝光 ${exposure}`
  return { amount, summary, rows }
}
