/*
 * Pins down how raw server answers for orders, payments and capabilities become what a buyer sees.
 * The fixtures are complete, valid answers, and each case spreads a small change over one of them,
 * so a changed fixture shifts many cases at once. Much of the weight lies on contradictory input:
 * it has to end as null, a review state or "unavailable", not as a guess.
 */
import { expect, it } from 'vitest'
import { formatPaymentTime, formatPointCount, formatYuan, formatYuanShort } from './money-texts'
import { displayableReference, filterOrderDetailRows } from './order-details'
import { decodePaymentCapability, paymentChannelOf } from './payment-capability'
import { viewPaymentRecord } from './payment-record'
import { decodePointOrder } from './point-order'
import { describePointOrder, isRetryableFailedPointOrder } from './point-order-status'

const payment = {
  paymentId: 'pay',
  payableId: 'o',
  payableType: 'point_order',
  channel: 'wechat',
  state: 'pending',
  captured: false,
  fundsScope: 'real',
  amountMinor: 600,
}
/**
 * Agrees with `payment` above on the payment id, the order id and the price of 600, so that a case
 * can break one of these links by itself.
 */
const order = {
  orderId: 'o',
  state: 'pending',
  paymentState: 'pending',
  paymentId: 'pay',
  pointsGranted: false,
  payment,
  priceSnapshot: { packageId: 'p', pointsGranted: 60, priceCnyMinor: 600 },
}
const ended = { state: 'succeeded', paymentState: 'succeeded', pointsGranted: true }
/**
 * Gives back the whole order: 600 of 600 minor units and 60 of 60 points.
 */
const refund = { refund_id: 'r', state: 'succeeded', amount_minor: 600, points: 60 }

// The changes are spread one level deep, so a row that alters the payment must repeat the rest of
// it with `...payment`. Views are matched in part: fields that a row doesn't name are not checked.
it.each<[string, object, object]>([
  ['an order to be paid', {}, { phase: 'awaiting_payment', label: '待付款', polling: true }],
  ['an order that stays new until it is paid', { state: 'created' }, { phase: 'awaiting_payment', polling: true }],
  ['another payment', { paymentId: 'other' }, { phase: 'pending', heading: '支付中', wallet: null }],
  ['points that have come', ended, { phase: 'succeeded', heading: '积分已到账', polling: false }],
  ['points of unknown number', { ...ended, priceSnapshot: {} }, { phase: 'needs_review', heading: '交易结果待确认' }],
  ['money given back', { ...ended, paymentState: 'refunded', refund }, { phase: 'refunded', kind: 'success' }],
  ['a refund in doubt', { ...ended, refund }, { phase: 'needs_review', label: '退款待核验' }],
  ['the store’s refund', { ...ended, appleRefundState: 'recovered' }, { label: 'Apple 已退款，积分已回收' }],
  [
    'a newer order',
    { state: 'cancelled', paymentState: 'failed', replacementOrderId: 'n' },
    { phase: 'replaced', heading: '已改用新订单' },
  ],
  [
    'itself in place of itself',
    { state: 'cancelled', paymentState: 'failed', replacementOrderId: 'o' },
    { phase: 'cancelled', kind: 'blocked_by_env' },
  ],
  [
    'a failure with money taken',
    { state: 'failed', paymentState: 'failed', payment: { ...payment, state: 'failed', captured: true } },
    { phase: 'needs_review', heading: '交易结果待确认' },
  ],
  [
    'a plain failure',
    { state: 'failed', paymentState: 'failed', payment: { ...payment, state: 'failed' } },
    { phase: 'failed', heading: '积分未到账', tone: 'failed' },
  ],
])('tells of %s', (_name, changes, view) => {
  // If decoding fails, the expression below is `false`, which matches no row's view, so the case
  // fails instead of passing unnoticed.
  const decoded = decodePointOrder({ ...order, ...changes })
  expect(decoded.ok && describePointOrder(decoded.data)).toMatchObject(view)
})

it('can always show an order, except one without a name or with half a refund', () => {
  expect(decodePointOrder({ state: 'pending' })).toMatchObject({ message: 'point_order_payment_invalid' })
  // Half, because 600 is still given back while the points are 0.
  const half = { ...order, refund: { ...refund, points: 0 } }
  expect(decodePointOrder(half)).toMatchObject({ message: 'point_order_refund_invalid' })
  // Package "q" contradicts the snapshot's "p", and channel "apple" contradicts the payment's
  // "wechat". The order still decodes, but the fields in doubt come out null and it can't be
  // retried.
  const odd = decodePointOrder({ ...order, packageId: 'q', orderNo: 'PT1', paymentChannel: 'apple', refund: null })
  expect(odd).toMatchObject({ data: { packageId: null, orderNo: null, amountMinor: null, appleProductId: null } })
  expect(odd.ok && isRetryableFailedPointOrder(odd.data)).toBe(false)
  // With no order at all the view still keeps polling.
  expect(describePointOrder()).toMatchObject({ phase: 'needs_review', polling: true })
})

const alipay = {
  provider: 'alipay',
  clientAction: 'alipay_app',
  paymentEnabled: true,
  fundsScope: 'real',
  mode: 'alipay',
}
/**
 * Closed on purpose: `both` holds one open and one closed wallet and must still decode to "multi".
 */
const wechat = { ...alipay, provider: 'wechat', clientAction: 'wechat_app', mode: 'wechat', paymentEnabled: false }
const both = {
  mode: 'multi',
  provider: 'multi',
  clientAction: null,
  paymentEnabled: true,
  fundsScope: 'real',
  zeroRealFunds: false,
  withdrawalEnabled: true,
  channels: [wechat, alipay],
}
// In the older form the top level names a single wallet, yet `channels` is there too and wins. A
// top-level `paymentEnabled: true` doesn't help when the only listed wallet is closed.
it.each<[string, unknown, string]>([
  ['both wallets', both, 'multi'],
  ['both, in the older form', { ...both, ...alipay }, 'multi'],
  ['only wallets that are newer than the app', { ...both, channels: [{ ...alipay, provider: 'palm' }] }, 'unavailable'],
  ['wallets that are all closed, and said to be open', { ...both, channels: [wechat] }, 'unavailable'],
  ['test funds among real ones', { ...both, zeroRealFunds: true }, 'unavailable'],
  ['one wallet', { ...alipay, withdrawalEnabled: false, zeroRealFunds: false }, 'alipay'],
  [
    'test funds under the real name',
    { ...alipay, fundsScope: 'sandbox', withdrawalEnabled: false, zeroRealFunds: true },
    'unavailable',
  ],
  ['a bare sandbox', { paymentEnabled: true, mode: 'sandbox' }, 'sandbox'],
  ['half a sandbox', { paymentEnabled: true, mode: 'sandbox', provider: 'sandbox' }, 'unavailable'],
  ['nothing', null, 'unavailable'],
])('allows by %s', (_name, capability, mode) => {
  expect(decodePaymentCapability(capability).mode).toBe(mode)
})

it('finds a wallet whichever way it is told', () => {
  // A closed wallet is found as well, so callers have to look at `paymentEnabled` themselves.
  expect(paymentChannelOf(decodePaymentCapability(both), 'wechat')).toEqual(wechat)
  const single = decodePaymentCapability({ ...alipay, withdrawalEnabled: false, zeroRealFunds: false })
  // A single capability has no list, so the channel is built from its top level, without the two
  // flags added above.
  expect([paymentChannelOf(single, 'alipay'), paymentChannelOf(single, 'wechat')]).toEqual([alipay, null])
})

it('writes money, counts and times', () => {
  // Amounts are in hundredths: 250,075 gives ¥2,500.75. `map` also passes the index, so a second
  // parameter added to one of these formatters would receive it here.
  expect([250_075, 5, -1, 1.5].map(formatYuan)).toEqual(['¥2,500.75', '¥0.05', '—', '—'])
  // Only zeros at the end are dropped: 1050 gives ¥10.5, but 1005 keeps both decimals.
  expect([1000, 1050, 1005, 100_000].map(formatYuanShort)).toEqual(['¥10', '¥10.5', '¥10.05', '¥1,000'])
  expect([-4321, 9_876_543, '1'].map(formatPointCount)).toEqual(['-4,321', '9,876,543', '—'])
  // Month 2 is March. The date is built from local parts and expected back in local time, so the
  // machine's time zone doesn't matter.
  expect(formatPaymentTime(new Date(2026, 2, 7, 9, 5).toISOString())).toBe('2026/3/7 09:05:00')
  // A lenient parser could roll February 30 over into March.
  expect(formatPaymentTime('2026-02-30T09:05:00Z')).toBeNull()
})

it('never shows ids of its own', () => {
  const digits = '4200001234202603070123456789'
  expect(displayableReference(` ${digits} `)).toBe(digits)
  // Repeating "a1" 16 times gives 32 hexadecimal characters, which are caught even behind other
  // text.
  expect(displayableReference(`x ${'a1'.repeat(16)}`)).toBeNull()
  expect(displayableReference('a 6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c01')).toBeNull()
  // The first two rows share a label and differ only in value, so the value decides there: "PT"
  // with 18 digits stays, "1" goes.
  const rows = [
    { label: '订单号', value: `PT${'1'.repeat(18)}` },
    { label: '订单号', value: '1' },
    { label: '支付单号', value: '1' },
    { label: '支付方式', value: '微信支付' },
  ]
  expect(filterOrderDetailRows(rows)).toEqual([rows[0], rows[3]])
})

it('shows a payment only with its own order, and what was taken', () => {
  expect(viewPaymentRecord(payment, 'other', 'point_order')).toBeNull()
  expect(viewPaymentRecord(payment, 'o', 'point_order')).toMatchObject({ settled: false, amountLabel: null })
  // The state is still "pending", so `captured` alone settles it. 600 then reads ¥6.00, and the
  // reference appears because the funds are real.
  const taken = { ...payment, captured: true, providerReference: '42', refundedMinor: 100 }
  expect(viewPaymentRecord(taken, 'o', 'point_order')).toMatchObject({
    method: '微信支付',
    amountLabel: '¥6.00',
    refundedLabel: '¥1.00',
    transactionNo: '42',
  })
})
