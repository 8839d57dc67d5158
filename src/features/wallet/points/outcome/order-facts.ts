/*
 * Builds the rows of label and value that describe a points order, either as the server tells it
 * or as far as the phone remembers it. The rows pass through one filter that drops those without a
 * value, so null means "leave this row out". The order's state picks one of three layouts: payable
 * by wallet or cancelled, failed, and the rest, which adds payment and refund rows.
 */
import type { Fact } from '@/components/card/FactList.vue'
import { formatPointCount, formatYuan, formatYuanShort } from '../../payments/money-texts'
import { displayableReference } from '../../payments/order-details'
import { paymentMethodName, viewPaymentRecord } from '../../payments/payment-record'
import type { PointOrder } from '../../payments/point-order'
import { describePointOrder } from '../../payments/point-order-status'
import type { PlacedOrder } from '../placed-orders'

/**
 * Includes the refunded states, since money was paid there too. It decides only the label of the
 * amount when there is no payment record.
 */
const PAID = ['succeeded', 'refunded', 'partially_refunded']
const UNKNOWN = '未记录'

type Row = [label: string, value: string | null | undefined]
/**
 * An empty string is dropped like null, so a row that must stay needs a fallback such as '-' or
 * UNKNOWN.
 */
const factsOf = (rows: Row[]): Fact[] => rows.flatMap(([label, value]) => (value ? [{ label, value }] : []))

const yuan = ({ amountMinor }: PointOrder): string | null =>
  amountMinor === null ? null : formatYuanShort(amountMinor)

/** The price in the phone's own store: "CNY 6". */
function storePrice({ appleTransaction }: PointOrder): string | null {
  // The price counts in thousandths: 6000 with CNY gives "CNY 6". A price of 0 is still shown, as
  // only null counts as missing.
  const { price = null, currency = null } = appleTransaction ?? {}
  return price === null || currency === null ? null : `${currency} ${price / 1000}`
}

/**
 * No scope leaves the row out; one other than real reads as a sandbox test.
 */
const fundsOf = ({ fundsScope }: PointOrder): string | null =>
  fundsScope ? (fundsScope === 'real' ? '真实支付' : '沙箱测试') : null
const pointsOf = ({ originalPoints }: PointOrder): string | null =>
  originalPoints === null ? null : `${formatPointCount(originalPoints)} 积分`

/**
 * A refund takes the place of the row for arrived points. Until it has succeeded, its labels speak
 * of a request and not of money returned.
 */
function refundRows({ refund, pointsGranted }: PointOrder, refundedLabel?: string | null): Row[] {
  const isDone = refund?.state === 'succeeded'
  return refund
    ? [
        [isDone ? '已退款金额' : '申请退款金额', formatYuanShort(refund.amountMinor)],
        [isDone ? '已回收积分' : '退款涉及积分', String(refund.points)],
      ]
    : [
        ['已退款金额', refundedLabel],
        ['到账积分', pointsGranted === null ? null : `+${pointsGranted}`],
      ]
}

/** The same as far as the phone knows it, while the order can't be read. */
export const describePlacedOrder = ({ points, amountMinor }: PlacedOrder): Fact[] =>
  factsOf([
    ['订单金额', formatYuan(amountMinor)],
    ['购买积分', `${formatPointCount(points)} 积分`],
  ])

/** What a purchase was, how it was paid, and what has come of it. */
export function describeOrderFacts(order: PointOrder): Fact[] {
  const { phase, label, wallet } = describePointOrder(order)
  const payment = viewPaymentRecord(order.payment, order.orderId, 'point_order', order.paymentId)
  const base: Row[] = [
    ['订单号', order.orderNo || '-'],
    ['订单状态', label],
  ]
  const price = storePrice(order)
  // Here only sandbox funds are named; real ones get no row.
  if (wallet || phase === 'cancelled') {
    return factsOf([
      ['订单金额', order.amountMinor === null ? null : formatYuan(order.amountMinor)],
      ['购买积分', pointsOf(order)],
      ['支付方式', payment?.method],
      ['订单号', order.orderNo],
      ['资金类型', order.fundsScope === 'sandbox' ? '沙箱测试' : null],
    ])
  }
  // A failed order may have no payment record, so amount and method fall back step by step and end
  // at UNKNOWN instead of vanishing.
  if (phase === 'failed') {
    const channel = order.paymentChannel && paymentMethodName(order.paymentChannel)
    return factsOf([
      ['购买积分', pointsOf(order) ?? UNKNOWN],
      ...base,
      ['订单金额', yuan(order) ?? price ?? UNKNOWN],
      ['支付方式', payment?.method ?? channel ?? UNKNOWN],
      ['资金类型', fundsOf(order)],
    ])
  }
  const paid: Row[] = payment
    ? [
        ['支付金额', payment.amountLabel ?? '-'],
        ['支付方式', payment.method],
        ['支付时间', payment.paidAt ?? '-'],
        ['支付交易号', payment.transactionNo ?? '-'],
      ]
    : [[PAID.includes(order.paymentState ?? '') ? '支付金额' : '订单金额', yuan(order)]]
  // With a payment record the transaction number already has its row, so the provider's reference
  // is told only without one. The store price likewise gives way to a known payment amount.
  const isReferenceTold = !payment && order.fundsScope === 'real'
  return factsOf([
    ...base,
    ...paid,
    ['Apple 交易金额', payment?.amountLabel ? null : price],
    ['支付交易号', isReferenceTold ? displayableReference(order.providerReference) : null],
    ['资金类型', fundsOf(order)],
    ...refundRows(order, payment?.refundedLabel),
  ])
}
