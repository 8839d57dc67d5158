/*
 * Turns an untyped promotion order record into the data of its detail page, or null when it can't
 * be read. The record is decoded twice, by the schema here for the extra fields and by the list's
 * own mapping, and both must succeed. The list item with its lifecycle is then kept whole and
 * joined by the payment view, a notice and the terms of the package.
 */
import * as v from 'valibot'
import { decodeOrNull, lenientOrNull, trimmedOrNull } from '@/lib/decode'
import { viewPaymentRecord, type PaymentRecordView } from '../payments/payment-record'
import { isAmount, isCount } from '../production/production-terms'
import { hotPromoNotice, exposureTierLabel } from './hot-promo-texts'
import { promotionAmount, promotionOrderSchema, toHotPromoOrderItem, type HotPromoOrderItem } from './order-item'

const detailSchema = v.object({
  ...promotionOrderSchema.entries,
  payment: v.optional(v.unknown()),
  paymentId: trimmedOrNull,
  workTitle: trimmedOrNull,
  tierLabel: trimmedOrNull,
  paymentKind: lenientOrNull(v.picklist(['cash', 'points'])),
  paidPoints: lenientOrNull(v.custom<number>(isAmount)),
})

export interface HotPromoOrderDetail extends HotPromoOrderItem {
  payment: PaymentRecordView | null
  /** The payment that came with the order belongs to another one. */
  paymentRejected: boolean
  notice: string | null
  promotion: {
    /** What it costs. */
    amount: string | null
    workTitle: string | null
    tierLabel: string | null
    /** How many more people shall see the work. */
    exposure: number | null
    paymentKind: 'cash' | 'points' | null
    paidPoints: number | null
  }
}

export function toHotPromoDetail(record: unknown): HotPromoOrderDetail | null {
  const order = decodeOrNull(detailSchema, record)
  const item = toHotPromoOrderItem(record)
  if (!order || !item) return null
  const { workTitle, tierLabel, paymentKind, paidPoints } = order
  const { exposureCommitment, priceCnyMinor } = order.packageSnapshot
  // A payment that is there but yields no view sets paymentRejected below. One that is missing or
  // null leaves the view empty without that flag.
  const payment = viewPaymentRecord(order.payment, item.id, 'promotion_order', order.paymentId)
  const exposure = isCount(exposureCommitment) ? exposureCommitment : null
  // An unknown price matches no named tier, so the label is then the one that came with the order,
  // or the plain exposure text.
  const price = typeof priceCnyMinor === 'number' ? priceCnyMinor : null
  return {
    ...item,
    payment,
    paymentRejected: order.payment !== undefined && order.payment !== null && !payment,
    notice: hotPromoNotice(item.lifecycle),
    promotion: {
      amount: promotionAmount(order.packageSnapshot),
      workTitle,
      exposure,
      paymentKind,
      paidPoints,
      tierLabel: exposure === null ? tierLabel : exposureTierLabel(exposure, price, tierLabel),
    },
  }
}
