/*
 * Works out how a promotion order stands from a record whose fields may be missing or contradict
 * each other. A cautious lifecycle is first derived from the order's state and its payment record.
 * If the server sent a lifecycle, that one replaces it, but only after passing the schema and a
 * check of what it claims about the promotion. Where the sources can't be believed, the result is
 * 'unknown' rather than a guess, and nothing is thrown for a lifecycle that doesn't fit.
 */
import * as v from 'valibot'
import { decodeOrNull, lenientOrNull, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { viewPaymentRecord, type PaymentRecordView } from '../payments/payment-record'

export const HOT_PROMO_DISPLAY_STATES = [
  'pending_payment',
  'payment_confirming',
  'awaiting_boost',
  'boosting',
  'completed',
  'closed',
  'boost_failed',
  'unknown',
] as const
export type HotPromoDisplayState = (typeof HOT_PROMO_DISPLAY_STATES)[number]

// What isn't a count is simply not known.
const countOrNull = lenientOrNull(wholeNumber)

/**
 * Apart from the two refund counts, one wrong or missing field rejects the whole lifecycle, so no
 * half of it is mixed with derived values. A simulation must be there as an object or null;
 * undefined fails.
 */
const lifecycleSchema = v.object({
  version: v.literal(1),
  displayState: v.picklist(HOT_PROMO_DISPLAY_STATES),
  payment: v.object({
    kind: v.picklist(['cash', 'points']),
    state: v.picklist(['unpaid', 'pending', 'paid', 'failed', 'unknown', 'refunded', 'partial']),
    fundsScope: v.nullable(v.picklist(['real', 'sandbox'])),
  }),
  fulfillment: v.object({
    state: v.picklist(['not_started', 'unavailable', 'unknown', 'running', 'completed', 'failed']),
    mode: v.picklist(['sandbox', 'unavailable', 'real']),
    confirmation: v.picklist(['confirmed', 'unconfirmed']),
    /** The work is shown to people outside the app. */
    externalExposureStarted: v.boolean(),
    simulation: v.nullable(
      v.object({ state: v.picklist(['not_started', 'pending', 'succeeded', 'failed', 'unknown']) }),
    ),
  }),
  refund: v.object({
    state: v.picklist(['none', 'pending', 'partial', 'refunded', 'failed', 'unknown']),
    hasRefund: v.boolean(),
    refundedMinor: countOrNull,
    refundedPoints: countOrNull,
  }),
})

/** How a promotion stands: whether it was paid, whether more people see the work, and what was given back. */
export type HotPromoLifecycle = Readonly<v.InferOutput<typeof lifecycleSchema>>
type Payment = HotPromoLifecycle['payment']

type Wire = Readonly<Record<string, unknown>>

/**
 * An explicit kind wins. Without one, only a package with pointsCost and no price is in points: {
 * pointsCost: 1200 } gives 'points', but with a priceCnyMinor beside it the answer is 'cash'.
 */
const isPaidWith = ({ paymentKind, packageSnapshot }: Wire): Payment['kind'] => {
  const { priceCnyMinor, pointsCost } = isObjectRecord(packageSnapshot) ? packageSnapshot : {}
  const hasNoPrice = priceCnyMinor === undefined || priceCnyMinor === null
  const isForPoints = paymentKind !== 'cash' && hasNoPrice && typeof pointsCost === 'number'
  return paymentKind === 'points' || isForPoints ? 'points' : 'cash'
}

const PAID = ['paid', '已支付']
const CLOSED = ['cancelled', 'refunded', '已取消', '已退款']
const KNOWN = [...PAID, ...CLOSED, 'reserved', 'submitted', 'failed']

const ownPayment = ({ payment, orderId, paymentId }: Wire): PaymentRecordView | null =>
  viewPaymentRecord(
    payment,
    typeof orderId === 'string' ? orderId : '',
    'promotion_order',
    typeof paymentId === 'string' ? paymentId : null,
  )

/**
 * A usable payment record decides alone, and the order's own state is read only without one.
 * Chargeback is tested before settled, so such a payment is 'unknown' even if its record also
 * counts as settled.
 */
function paymentStateOf(order: Wire, kind: Payment['kind'], view: PaymentRecordView | null): Payment['state'] {
  const { payment, paymentId, paidPoints } = order
  const state = String(order.state)
  if (view) {
    if (view.state === 'chargeback') return 'unknown'
    if (view.settled) return 'paid'
    if (view.state === 'failed') return 'failed'
    return view.state === 'created' || view.state === 'pending' ? 'pending' : 'unknown'
  }
  // A payment that came with the order, but belongs to another one.
  if (payment !== undefined && payment !== null) return 'unknown'
  // An order in points needs a positive number of points as proof. Missing paidPoints becomes NaN
  // and null becomes 0, and neither is above zero.
  if (PAID.includes(state) && (kind === 'cash' || Number(paidPoints) > 0)) return 'paid'
  // A payment id means that a payment was begun, so the order can't be called unpaid even though
  // no record came with it.
  return (state === 'reserved' || state === 'cancelled') && !paymentId ? 'unpaid' : 'unknown'
}

/**
 * States without an entry, such as 'pending' and 'unknown', are shown as payment_confirming.
 */
const DISPLAYED: Partial<Record<Payment['state'], HotPromoDisplayState>> = {
  paid: 'awaiting_boost',
  unpaid: 'pending_payment',
  failed: 'pending_payment',
}

function refundStateOf(state: string, view: PaymentRecordView | null): HotPromoLifecycle['refund']['state'] {
  if (view?.state === 'refunded') return 'refunded'
  if (view?.state === 'partially_refunded') return 'partial'
  // The order says it was refunded but no record confirms it. 'unknown' still counts as a refund
  // in derive, so the buyer sees it as being confirmed.
  return state === 'refunded' || state === '已退款' ? 'unknown' : 'none'
}

/** What follows from the order and its payment alone. */
function derive(order: Wire, view: PaymentRecordView | null): HotPromoLifecycle {
  // A missing state becomes the text 'undefined', which is in none of the lists and so proves
  // nothing.
  const state = String(order.state)
  const kind = isPaidWith(order)
  const paymentState = paymentStateOf(order, kind, view)
  const refund = refundStateOf(state, view)
  const simulation = order.sandboxExposureSimulated === true ? ({ state: 'succeeded' } as const) : null
  const isUnavailable = order.externalExposureStarted === false || simulation !== null
  // A closed order stays closed whatever its payment says. Exposure is never reported as started
  // or confirmed here, since the order alone can't show that.
  return {
    version: 1,
    displayState: CLOSED.includes(state) ? 'closed' : (DISPLAYED[paymentState] ?? 'payment_confirming'),
    payment: { kind, state: paymentState, fundsScope: view?.fundsScope ?? null },
    fulfillment: {
      state: isUnavailable ? 'unavailable' : 'unknown',
      mode: simulation ? 'sandbox' : 'unavailable',
      confirmation: 'unconfirmed',
      externalExposureStarted: false,
      simulation,
    },
    refund: { state: refund, hasRefund: refund !== 'none', refundedMinor: null, refundedPoints: null },
  }
}

/**
 * Only these display states say something about the promotion itself. The others pass checkClaim
 * untouched.
 */
const CLAIMS: Partial<Record<HotPromoDisplayState, HotPromoLifecycle['fulfillment']['state']>> = {
  boosting: 'running',
  completed: 'completed',
  boost_failed: 'failed',
}

/** Nobody is told that their work was promoted unless it really was. */
function checkClaim(lifecycle: HotPromoLifecycle): HotPromoLifecycle {
  const { displayState, fulfillment } = lifecycle
  const claimed = CLAIMS[displayState]
  if (!claimed) return lifecycle
  const { mode, confirmation, state, externalExposureStarted } = fulfillment
  // A promotion may fail before anybody outside saw the work, so a failure needs no started
  // exposure.
  const isStarted = externalExposureStarted || displayState === 'boost_failed'
  const isTrue = mode === 'real' && confirmation === 'confirmed' && state === claimed && isStarted
  // Only the display state is taken back. The payment stays as told, so a completed claim in
  // sandbox mode reads as unknown but still as paid.
  return isTrue ? lifecycle : { ...lifecycle, displayState: 'unknown' }
}

/** How an order stands. The server's own word counts only when it is whole, and what it claims was confirmed. */
export function normalizeHotPromoLifecycle(order: Wire, view = ownPayment(order)): HotPromoLifecycle {
  const derived = derive(order, view)
  if (!('lifecycle' in order)) {
    // Without a lifecycle key the derived one is good enough, provided that a payment record or a
    // familiar order state supports it. A key that holds null doesn't end up here but is treated
    // as unreadable below.
    return view || KNOWN.includes(String(order.state)) ? derived : { ...derived, displayState: 'unknown' }
  }
  // A payment that can't be matched to the order also discredits the lifecycle sent along with it,
  // so that isn't even decoded.
  const isRejected = order.payment !== undefined && order.payment !== null && !view
  const told = isRejected ? null : decodeOrNull(lifecycleSchema, order.lifecycle)
  if (told) return checkClaim(told)
  // That there was a refund is kept, but 'partial' or 'refunded' is weakened to 'unknown' like the
  // rest.
  const refund = derived.refund.hasRefund ? 'unknown' : 'none'
  return {
    ...derived,
    displayState: 'unknown',
    payment: { ...derived.payment, state: 'unknown' },
    refund: { ...derived.refund, state: refund },
  }
}
