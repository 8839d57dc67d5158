/*
 * Checks the texts, tone and rows that an order is shown with, in its various states and with
 * facts missing.
 */
import { expect, it } from 'vitest'
import { describeSponsorshipOrder, sponsorshipCheckLabel, type SponsorshipOrder } from './sponsorship-order'

/**
 * Has no state, so a case adds the one it is about.
 */
const order = { orderId: 'o', storyTitle: '雨停之前', amountMinor: 1800, createdAt: '2026-03-07T01:05:00Z' }
const orderNo = 'SP123456789012345678'

// For the refund, 5000 due less 2000 returned leaves 3000 fen, shown as ¥30.00. A state that the
// app doesn't know reads as waiting. A dispute offers the refund check just as long as something
// is due.
it.each<[string, Partial<SponsorshipOrder>, object, string]>([
  ['paid', { state: 'paid' }, { status: '已赞助', tone: 'success', description: '用于作品承制费抵扣' }, '查询支付结果'],
  ['pending', { state: 'pending' }, { status: '支付结果确认中', tone: 'pending' }, '查询支付结果'],
  ['new to the app', { state: 'paused' }, { status: '支付结果确认中', description: '等待支付结果' }, '查询支付结果'],
  [
    'on its way back',
    { state: 'refunding', refundDueMinor: 5000, refundedMinor: 2000 },
    { tone: 'pending', rows: expect.arrayContaining([{ label: '待退款金额', value: '¥30.00' }]) },
    '查询退款进度',
  ],
  [
    'disputed',
    { state: 'chargeback', refundDueMinor: 100, refundedMinor: 100 },
    { tone: 'neutral', description: '支付争议冲正已入账' },
    '查询支付结果',
  ],
  [
    'disputed, with money still due',
    { state: 'chargeback', refundDueMinor: 100 },
    { tone: 'pending', description: '已冲正，尚有款项待退' },
    '查询退款进度',
  ],
])('says how an order stands that is %s', (_name, changes, display, checkLabel) => {
  const described = { ...order, ...changes }
  expect(describeSponsorshipOrder(described)).toMatchObject(display)
  expect(sponsorshipCheckLabel(described)).toBe(checkLabel)
})

it('shows the facts that there are', () => {
  const labels = (changes: Partial<SponsorshipOrder>) =>
    describeSponsorshipOrder({ ...order, ...changes }).rows.map(({ label }) => label)
  // This number isn't a valid order number, so its row is left out.
  expect(labels({ orderNo: 'o-17' })).toEqual(['创建时间'])
  // The time of payment takes the place of the time of creation.
  expect(labels({ orderNo, paidAt: order.createdAt, payment: { channel: 'alipay' }, usedMinor: 1800 })).toEqual([
    '订单号',
    '支付时间',
    '支付方式',
    '已抵扣承制费',
  ])
  // Money that went back brings its time and way along.
  expect(labels({ refundedMinor: 1800, refundedAt: order.createdAt })).toEqual([
    '创建时间',
    '已退款金额',
    '退款时间',
    '退回方式',
  ])
  expect(describeSponsorshipOrder({ ...order, storyTitle: '' }).title).toBe('故事赞助')
})
