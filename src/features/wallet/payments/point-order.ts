/*
 * Decodes a server's answer about a purchase of points into a `PointOrder`. `decodePointOrder`
 * insists on an id, a state and, if there is a refund, a readable one; otherwise it answers with a
 * message and no order. `readOrder` then takes the rest field by field and turns what it can't
 * read into null or leaves it out. Absent and null mean different things to those who read the
 * order, so the conditional spreads have to stay.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, positiveInteger, wordOr } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { validOrderNo } from './order-details'
import {
  fundsScopeOf,
  isPaymentChannel,
  type FundsScope,
  type PaymentChannel,
  type PaymentRecord,
} from './payment-record'

const amount = positiveInteger

const refundSchema = v.pipe(
  v.object({
    refund_id: filledTrimmed,
    state: wordOr(['pending', 'manual_review', 'succeeded', 'rejected'], 'pending'),
    amount_minor: amount,
    points: amount,
  }),
  v.transform(({ refund_id: refundId, state, amount_minor: amountMinor, points }) => ({
    refundId,
    state,
    amountMinor,
    points,
  })),
)
export type PointOrderRefund = Readonly<v.InferOutput<typeof refundSchema>>

/** One purchase of points. A missing or unreadable field is null, so that an order can always be looked at again. */
export interface PointOrder {
  readonly orderId: string
  /** Absent when the server says nothing of it. */
  readonly orderNo?: string | null
  /** Absent when the server says nothing of it. */
  readonly payment?: PaymentRecord | null
  /**
   * Kept as the server's own word and not narrowed to known ones, so a state that this version
   * doesn't know survives decoding.
   */
  readonly state: string
  readonly paymentState: string | null
  readonly paymentId: string | null
  readonly providerReference: string | null
  readonly packageId: string | null
  /** What was bought. */
  readonly originalPoints: number | null
  readonly replacementOrderId: string | null
  readonly paymentChannel: PaymentChannel | null
  readonly appleProductId?: string | null
  readonly amountMinor: number | null
  /** The price in the phone's own store, in thousandths. */
  readonly appleTransaction?: { readonly price: number | null; readonly currency: string | null }
  /** Credited, but nobody knows how much. */
  readonly creditRecorded?: true
  readonly appleRefundState?: string
  /** Null: no points are known to be credited. */
  readonly pointsGranted: number | null
  readonly fundsScope?: FundsScope
  readonly refund?: PointOrderRefund
}

export type DecodedPointOrder =
  | { ok: true; data: PointOrder }
  | { ok: false; message: 'point_order_payment_invalid' | 'point_order_refund_invalid' }

const textOrNull = (value: unknown): string | null => decodeOrNull(filledTrimmed, value)
const amountOrNull = (value: unknown): number | null => decodeOrNull(amount, value)
/**
 * A loose object keeps the keys it doesn't name. `readOrder` depends on that: with `v.object` they
 * would be dropped, and fields such as `paymentState` would read as missing.
 */
const headSchema = v.looseObject({ orderId: filledTrimmed, state: filledTrimmed, refund: v.nullish(v.unknown()) })

export function decodePointOrder(value: unknown): DecodedPointOrder {
  const head = Array.isArray(value) ? null : decodeOrNull(headSchema, value)
  if (!head) return { ok: false, message: 'point_order_payment_invalid' }
  // Undefined stands for no refund, null for one that couldn't be read. The second fails the whole
  // order, so it is never shown as if there were no refund.
  const refund = head.refund === undefined || head.refund === null ? undefined : decodeOrNull(refundSchema, head.refund)
  if (refund === null) return { ok: false, message: 'point_order_refund_invalid' }
  return { ok: true, data: { ...readOrder(head), ...(refund && { refund }) } }
}

function readOrder(wire: v.InferOutput<typeof headSchema>): PointOrder {
  const snapshot = isObjectRecord(wire.priceSnapshot) ? wire.priceSnapshot : {}
  const packages = [textOrNull(wire.packageId), textOrNull(snapshot.packageId)]
  // With two different ids, `packageId` and `other` differ and the order gets null below. With one
  // readable id, `other` defaults to it and they agree; with none, both are null.
  const [packageId = null, other = packageId] = packages.filter((id) => id !== null)
  const originalPoints = amountOrNull(snapshot.pointsGranted)
  const paymentChannel = isPaymentChannel(wire.paymentChannel) ? wire.paymentChannel : null
  const appleRefundState = textOrNull(wire.appleRefundState)
  const fundsScope = fundsScopeOf(wire.fundsScope)
  // On the order itself `pointsGranted` is a flag and must be exactly true; the number of points
  // comes from the field of the same name in the price snapshot. If the flag is true but that
  // number is unreadable, `creditRecorded` is set instead.
  const isGranted = wire.pointsGranted === true
  return {
    orderId: wire.orderId,
    ...('orderNo' in wire && { orderNo: validOrderNo(wire.orderNo) }),
    ...('payment' in wire && { payment: isObjectRecord(wire.payment) ? wire.payment : null }),
    state: wire.state,
    paymentState: textOrNull(wire.paymentState),
    paymentId: textOrNull(wire.paymentId),
    providerReference: textOrNull(wire.providerReference),
    packageId: packageId === other ? packageId : null,
    originalPoints,
    replacementOrderId: textOrNull(wire.replacementOrderId),
    paymentChannel,
    amountMinor: paymentChannel === 'apple' ? null : amountOrNull(snapshot.priceCnyMinor),
    ...(paymentChannel === 'apple' && readApple(wire.appleTransaction)),
    ...(isGranted && originalPoints === null && { creditRecorded: true as const }),
    ...(appleRefundState !== null && { appleRefundState }),
    pointsGranted: isGranted ? originalPoints : null,
    ...(fundsScope && { fundsScope }),
  }
}

/**
 * Zero is a valid price; a negative one is read as null.
 */
const priceSchema = v.pipe(v.number(), v.minValue(0))

function readApple(transaction: unknown): Pick<PointOrder, 'appleProductId' | 'appleTransaction'> {
  // Without a transaction `appleTransaction` stays absent, and only the product id is given, as
  // null.
  if (!isObjectRecord(transaction)) return { appleProductId: null }
  const { productId, price, currency } = transaction
  return {
    appleProductId: textOrNull(productId),
    appleTransaction: { price: decodeOrNull(priceSchema, price), currency: textOrNull(currency) },
  }
}
