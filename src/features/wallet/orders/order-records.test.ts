/*
 * Checks order lists and order details from the request down to the finished labels. Only the
 * client's `request` is replaced: it looks up each path in `answers` and notes it in `asked`,
 * while decoding and formatting run for real. `asked` is emptied before each test but `answers` is
 * not, so a test has to assign `answers` before it loads anything.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { describeHotPromoOrder } from './hot-promo-facts'
import { loadOrderDetail } from './order-detail'
import { orderStatusLabel, orderStatusTone } from './order-item'
import { fetchOrders } from './order-lists'

const createdAt = '2026-03-07T09:05:00.000Z'
/**
 * The numbers agree with each other: 10 episodes at 3000 fen make 30,000, shown as '¥300.00'.
 */
const terms = {
  title: '精品定制',
  edition: 'reader',
  unit: 'episodes',
  quantity: 10,
  recommendedQuantity: 8,
  unitPriceCnyMinor: 3000,
  originalPriceCnyMinor: 30_000,
  priceCnyMinor: 30_000,
  pricingRevision: 1,
}
/**
 * The deductions cover the whole price: 1500 + 28,500 = 30,000, which leaves 0 to pay.
 */
const covered = { ...terms, priceCnyMinor: 0, wantDeductionMinor: 1500, sponsorDeductionMinor: 28_500 }
const story = { sourceVersionId: 'v', title: '雨夜', releaseId: 'r 1', availability: 'available' }
const production = { orderId: 'o', state: 'paid', createdAt, sourceVersionId: 'v', story, packageSnapshot: terms }
const promotion = {
  orderId: 'o',
  state: 'paid',
  createdAt,
  releaseId: 'r',
  tierLabel: ' 300 次曝光 ',
  packageSnapshot: { priceCnyMinor: 1000, exposureCommitment: 300 },
}
const points = { orderId: 'o', state: 'pending', createdAt }
/**
 * `more` is spread last, so a case can replace any field. By default the payment belongs to order
 * 'o', the id that all the order fixtures share.
 */
const paymentOf = (payableType: string, more: object = {}) => ({
  paymentId: 'p',
  payableId: 'o',
  payableType,
  channel: 'wechat',
  state: 'succeeded',
  fundsScope: 'real',
  amountMinor: 30_000,
  providerReference: 'wx-42',
  ...more,
})
const refusal = (status: number): Error => new ApiClientError('conflict', 'no', { status })

/** By path, without its query. */
let answers: Record<string, unknown>
let asked: string[]
// The spy sits on one client object, so this relies on `getConsumerApiClient` returning the same
// client to the code under test.
beforeEach(() => {
  asked = []
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path) => {
    asked.push(path)
    // Both ends of the path are cut off, which is why the pattern needs its `g` flag:
    // '/api/v1/production-orders?limit=20' becomes '/production-orders'. A path without an answer
    // yields undefined data, not a failure.
    const data = answers[path.replace(/^\/api\/v1|\?.*$/g, '')]
    // An `Error` among the answers stands for a failed request and is thrown as the client would
    // throw it.
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
})
afterEach(() => {
  vi.restoreAllMocks()
})

// Expected values are the story title, amount, status label and tone, in that order. The
// production cases also cover a story whose version has moved on, and a state that nobody knows.
it.each([
  ['production', production, ['雨夜', '¥300.00', '已付款', 'success']],
  [
    'production',
    { ...production, state: 'in_production', story: { ...story, sourceVersionId: 'old' } },
    [null, '¥300.00', '制作中', 'pending'],
  ],
  [
    'production',
    { ...production, state: 'odd', story: null, packageSnapshot: {} },
    [null, '—', '状态确认中', 'neutral'],
  ],
  ['hot-promo', { ...promotion, state: 'reserved' }, [null, '¥10.00', '待支付', 'gold']],
  [
    'hot-promo',
    { ...promotion, packageSnapshot: { priceCnyMinor: 0, pointsCost: 1200 } },
    [null, '1,200 积分', '待助推', 'brand'],
  ],
  [
    'points',
    { ...points, paymentChannel: 'wechat', priceSnapshot: { priceCnyMinor: 1050 } },
    [null, '¥10.5', '待确认', 'pending'],
  ],
  [
    'points',
    { ...points, paymentChannel: 'apple', appleTransaction: { price: 6000, currency: 'CNY' } },
    [null, 'CNY 6.00', '待确认', 'pending'],
  ],
  ['points', { ...points, paymentChannel: 'apple' }, [null, '-', '待确认', 'pending']],
] as const)('tells of an order in its list: %s %#', async (kind, order, expected) => {
  answers = {
    [`/${kind === 'hot-promo' ? 'promotion' : kind === 'points' ? 'point' : kind}-orders`]: { items: [order] },
  }
  const page = await fetchOrders(kind)
  // A refused page becomes an empty list, so the comparison below fails with a readable
  // difference. It also proves that one record gives exactly one row.
  const rows = page.ok ? page.data.items : []
  expect(
    rows.map((row) => [
      'storyTitle' in row ? row.storyTitle : null,
      row.amountLabel,
      orderStatusLabel(row),
      orderStatusTone(row),
    ]),
  ).toEqual([expected])
})

// In the first case a good order stands beside one with a blank id. Two records give one row, so
// the page is refused as a whole. Of the two refusals with a status, 403 means no access, while
// 422 is an ordinary failure.
it.each([
  ['an order without its id', { items: [production, { ...production, orderId: ' ' }] }, 'request-failed'],
  ['a cursor that is none', { items: [], nextCursor: 'a b' }, 'request-failed'],
  ['a list that is none', { items: null }, 'request-failed'],
  ['somebody without access', refusal(403), 'unavailable', 403],
  ['an old cursor', refusal(422), 'request-failed', 422],
  ['a lost answer', new Error('lost'), 'request-failed'],
] as const)('shows no part of a list: %s', async (_name, answer, reason, status?: number) => {
  answers = { '/production-orders': answer }
  // `toEqual` treats a missing key like an undefined one, so cases without a status match replies
  // that carry none.
  expect(await fetchOrders('production', 'next')).toEqual({ ok: false, reason, status })
})

/**
 * Adds to `answers` instead of replacing it, so the caller must have set it. The padded ' o '
 * finds its answer under 'o' only because the id is trimmed before the request.
 */
const detailOf = async (order: object) => {
  answers['/production-orders/o'] = order
  const reply = await loadOrderDetail('production', ' o ')
  return reply.ok ? reply.data : null
}
/**
 * The payment is embedded next to its id, so the loader doesn't ask for it separately.
 */
const money = (state: string, more: object = {}) => ({
  paymentId: 'p',
  payment: paymentOf('production_order', { state, ...more }),
})

// The same 500 fen read '¥5.00' when the payment reports the refund and '¥5' when only the order
// does. A dispute hides the refund row altogether. A cancelled order keeps its own status while
// its payment is under review, but the notice still appears.
it.each<[name: string, order: object, status: string, notice: string | null, refunded: string | undefined]>([
  ['paid', money('succeeded'), '已付款', null, undefined],
  ['partly paid back', { ...money('partially_refunded', { refundedMinor: 500 }) }, '已付款', null, '¥5.00'],
  ['paid back, as the order says', { state: 'refunded', refundedMinor: 500 }, '已退款', null, '¥5'],
  [
    'disputed',
    { ...money('chargeback'), refundedMinor: 500 },
    '支付争议待核验',
    '支付争议待核验，请联系客服处理。',
    undefined,
  ],
  [
    'under review',
    money('reconciling', { fundsScope: 'sandbox' }),
    '支付状态待核验',
    '本次为模拟支付，未扣真实资金；支付状态待核验。',
    undefined,
  ],
  [
    'cancelled under review',
    { ...money('unknown'), state: 'cancelled' },
    '已取消',
    '支付状态待核验，请稍后查看或联系客服。',
    undefined,
  ],
  ['nothing to pay yet', { state: 'awaiting_payment', packageSnapshot: covered }, '待确认', null, undefined],
  ['nothing to pay', { packageSnapshot: covered }, '已确认', null, undefined],
  ['a refund on its way', { lastReason: 'refund_pending' }, '已付款', '退款结果确认中，请勿重复申请。', undefined],
  ["another order's payment", money('chargeback', { payableId: 'x' }), '已付款', null, undefined],
])('tells how a production stands: %s', async (_name, order, status, notice, refunded) => {
  answers = {}
  const detail = await detailOf({ ...production, ...order })
  const row = (label: string) => detail?.rows.find((one) => one.label === label)?.value
  // The status is compared twice because the detail and its '订单状态' row must agree, also where
  // doubt about the payment has replaced the order's own label.
  expect([detail?.status, row('订单状态'), detail?.notice, row('已退款金额')]).toEqual([
    status,
    status,
    notice,
    refunded,
  ])
})

it('says who looks after a production, and that somebody will', async () => {
  answers = {}
  const bySomebody = await detailOf({ ...production, consultant: { name: '周宁', maskedPhone: '13800000620' } })
  // The order doesn't say whether somebody is assigned; the named consultant alone makes that
  // true. The number arrives unmasked and is therefore dropped.
  expect(bySomebody?.production).toMatchObject({
    consultant: { name: '周宁', maskedPhone: null },
    consultantAssigned: true,
    awaitingConsultant: false,
  })
  // Waiting takes an explicit `false` together with a settled payment.
  const waiting = await detailOf({ ...production, ...money('succeeded'), consultantAssigned: false })
  expect(waiting?.production).toMatchObject({ consultant: null, consultantAssigned: false, awaitingConsultant: true })
})

it('asks for what an order lacks, and takes no other payment for its own', async () => {
  answers = {
    '/promotion-orders/o': { ...promotion, paymentId: 'p', lifecycle: { version: 1 } },
    '/payments/p': paymentOf('promotion_order', { paymentId: 'other' }),
    '/releases/r': { publicContentCard: { title: ' 雨停之前 ' } },
  }
  // The payment asked for was 'p' but the answer names 'other', so it is reported as rejected and
  // not shown. The title comes from the release and loses its surrounding spaces.
  const reply = await loadOrderDetail('hot-promo', 'o')
  expect(reply).toMatchObject({
    ok: true,
    data: {
      payment: null,
      paymentRejected: true,
      lifecycle: { displayState: 'unknown', payment: { state: 'unknown' } },
      promotion: { workTitle: '雨停之前', tierLabel: '标准助推', exposure: 300 },
    },
  })
})

// A payment that belongs to something else gives '-' for the amount, although the package has a
// price. Without any payment that price is shown: 3000 fen as '¥30.00'.
it.each<[name: string, order: object, amount: string, method: string, summary: string]>([
  ['points', { paymentKind: 'points', paidPoints: 1200 }, '1,200 积分', '积分扣付', '标准助推 · 预计曝光 300'],
  ['money', { payment: paymentOf('promotion_order') }, '¥300.00', '微信支付', '标准助推 · 预计曝光 300'],
  ['nobody knows what', { payment: paymentOf('x') }, '-', '-', '标准助推 · 预计曝光 300'],
  [
    'money, for a plain tier',
    { packageSnapshot: { priceCnyMinor: 3000, exposureCommitment: 1500 } },
    '¥30.00',
    '-',
    '预计曝光 1,500',
  ],
  [
    'money, for nobody knows how many',
    { packageSnapshot: { priceCnyMinor: 3000 }, tierLabel: null },
    '¥30.00',
    '-',
    '- · 预计曝光 -',
  ],
])('says what a promotion was paid with: %s', async (_name, order, amount, method, summary) => {
  answers = { '/promotion-orders/o': { ...promotion, tierLabel: '', ...order } }
  const reply = await loadOrderDetail('hot-promo', 'o')
  const view = reply.ok ? describeHotPromoOrder(reply.data) : null
  const valueOf = (label: string) => view?.rows.find((row) => row.label === label)?.value
  expect([valueOf('支付金额'), valueOf('支付方式'), view?.summary]).toEqual([amount, method, summary])
})

it('shows an order whose title and payment can’t be asked for', async () => {
  answers = {
    '/promotion-orders/o': { ...promotion, paymentId: 'p' },
    '/payments/p': refusal(500),
    '/releases/r': refusal(404),
  }
  // Both follow-up requests fail and the order still loads. `paymentRejected` stays false, since a
  // payment that couldn't be fetched differs from one that doesn't match.
  const reply = await loadOrderDetail('hot-promo', 'o')
  expect(reply).toMatchObject({ ok: true, data: { paymentRejected: false, promotion: { workTitle: null } } })
})

// The last column counts requests. A blank id makes none, and the others stop at one because no
// follow-up is due after a failed order or for a record without a payment id.
it.each([
  ['gone', refusal(404), 'o', { ok: false, isGone: true }, 1],
  ['unreachable', refusal(500), 'o', { ok: false, isGone: false }, 1],
  ['unreadable', { state: 'paid' }, 'o', { ok: false, isGone: false }, 1],
  ['nameless', {}, ' ', { ok: false, isGone: false }, 0],
])('shows no order that is %s', async (_name, answer, id, reply, calls) => {
  answers = { '/production-orders/o': answer }
  expect(await loadOrderDetail('production', id)).toEqual(reply)
  expect(asked).toHaveLength(calls)
})
