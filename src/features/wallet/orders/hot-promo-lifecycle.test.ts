/*
 * Checks how an order record becomes a lifecycle and how that reads on screen. Most cases run a
 * bare order through the normalizer and compare the resulting labels, so rules and wording are
 * tested together. The last cases cover the naming of tiers.
 */
import { expect, it } from 'vitest'
import { normalizeHotPromoLifecycle } from './hot-promo-lifecycle'
import {
  exposureTierLabel,
  hotPromoNotice,
  hotPromoRefundBadge,
  hotPromoStatusBadge,
  hotPromoStatusRows,
} from './hot-promo-texts'

const payment = {
  payableId: 'o',
  payableType: 'promotion_order',
  channel: 'alipay',
  state: 'succeeded',
  paymentId: 'p',
}
/**
 * Gives an order the server's own lifecycle, by default paid, real and confirmed. The overrides
 * change one part, so a case can make a claim false or the whole lifecycle unreadable.
 */
const told = (displayState: string, fulfillment: object = {}, more: object = {}) => ({
  lifecycle: {
    version: 1,
    displayState,
    payment: { kind: 'cash', state: 'paid', fundsScope: 'real' },
    fulfillment: {
      mode: 'real',
      confirmation: 'confirmed',
      externalExposureStarted: true,
      simulation: null,
      ...fulfillment,
    },
    refund: { state: 'none', hasRefund: false },
    ...more,
  },
})

// Zero points prove no payment, so that case stays in confirmation, while 300 points count as
// paid. A sandbox claim of completion loses only its display state and keeps the paid text. An
// undefined simulation breaks the schema, so nothing of that lifecycle is believed, its payment
// included.
it.each<[name: string, order: object, badge: string, paymentText: string]>([
  ['not paid yet', { state: 'reserved' }, '待支付', '未支付'],
  ['a payment nobody knows', { state: 'reserved', paymentId: 'p' }, '支付确认中', '支付确认中'],
  ['paid', { state: 'paid' }, '待助推', '已支付'],
  ['paid with no points', { state: 'paid', paymentKind: 'points', paidPoints: 0 }, '支付确认中', '支付确认中'],
  ['paid with points', { state: 'paid', packageSnapshot: { pointsCost: 1200 }, paidPoints: 300 }, '待助推', '已扣积分'],
  ['handed in', { state: 'submitted' }, '支付确认中', '支付确认中'],
  ['cancelled', { state: 'cancelled' }, '已关闭', '未支付'],
  ['a strange state', { state: 'odd' }, '状态确认中', '支付确认中'],
  ['its payment', { state: 'reserved', payment }, '待助推', '已支付'],
  ["another order's payment", { state: 'paid', payment: { ...payment, payableId: 'x' } }, '支付确认中', '支付确认中'],
  ['a true claim', told('completed', { state: 'completed' }), '已完成', '已支付'],
  ['a false claim', told('completed', { state: 'completed', mode: 'sandbox' }), '状态确认中', '已支付'],
  [
    'a failure before anybody saw it',
    told('boost_failed', { state: 'failed', externalExposureStarted: false }),
    '助推异常',
    '已支付',
  ],
  ['half a word', told('awaiting_boost', { state: 'unknown', simulation: undefined }), '状态确认中', '支付确认中'],
  ['no word', { state: 'paid', lifecycle: null }, '状态确认中', '支付确认中'],
])('says how a promotion stands: %s', (_name, order, badge, paymentText) => {
  const lifecycle = normalizeHotPromoLifecycle({ orderId: 'o', ...order })
  expect([hotPromoStatusBadge(lifecycle).label, hotPromoStatusRows(lifecycle)[0]?.value]).toEqual([badge, paymentText])
})

it('says of test funds that nobody has seen the work', () => {
  const lifecycle = normalizeHotPromoLifecycle({
    orderId: 'o',
    state: 'paid',
    sandboxExposureSimulated: true,
    payment: { ...payment, fundsScope: 'sandbox' },
  })
  expect(hotPromoStatusRows(lifecycle)[1]?.value).toBe('真实助推未接通')
  expect(hotPromoNotice(lifecycle)).toBe('本次为模拟支付，未扣真实资金。模拟助推流程已通过，未产生真实曝光。')
})

// The refund amount of -1 isn't a count, yet it must not spoil the rest of the lifecycle, or the
// first two badges would be missing. With hasRefund false there is no badge, whatever the state
// says.
it('shows a refund that there is', () => {
  const refund = (state: string, hasRefund = true) => {
    const order = told('closed', { state: 'failed' }, { refund: { state, hasRefund, refundedMinor: -1 } })
    return hotPromoRefundBadge(normalizeHotPromoLifecycle({ orderId: 'o', ...order }))
  }
  expect([refund('refunded'), refund('pending'), refund('refunded', false)]).toEqual([
    { label: '已退款', tone: 'danger' },
    { label: '退款中', tone: 'gold' },
    null,
  ])
})

// The first label only repeats the exposure, so the tier known for 1000 fen and 300 viewers wins.
// 1500 viewers for 3000 fen match no tier and are named by their count. A label of its own is
// trimmed and kept.
it.each([
  [300, 1000, '300 次曝光', '标准助推'],
  [1500, 3000, null, '1,500 次曝光'],
  [1500, 3000, ' 首发助推 ', '首发助推'],
])('names a tier: %i for %i', (exposure, price, label, name) => {
  expect(exposureTierLabel(exposure, price, label)).toBe(name)
})
