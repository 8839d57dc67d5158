/*
 * Tests the sponsoring and wishing sheet from outside: props go in, and footer labels, text and
 * emitted events are compared. The sheet is mounted without the code that moves the stage or sends
 * orders, so each test plays that part through setProps. The last test mounts the rail of action
 * buttons inside a clickable card instead.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { h } from 'vue'
import HomePromoActions from './HomePromoActions.vue'
import HomePromoSupportSheet from './HomePromoSupportSheet.vue'
import type { PromoSupportSheetProps } from './promo-support-sheet-types'

const sponsorship = { canSponsor: true, amountsMinor: [990, 1990, 5000], maxPeople: 20, storyTitle: '雨停之前' }
const order = { orderId: 'o', amountMinor: 1990 }
const BLOCKED = '当前客户端暂不支持此支付方式。'
/**
 * A sheet on which 1990 is chosen and can be confirmed. Rows state only what differs from it.
 */
const given: PromoSupportSheetProps = {
  kind: 'sponsor',
  want: null,
  sponsorship,
  order: null,
  stage: 'amount',
  selectedAmount: 1990,
  selectedProvider: 'wechat',
  paymentMethods: [],
  blockedPaymentMessage: null,
  lockedSponsorAttempt: false,
  sandbox: false,
  canPay: true,
  canResumePayment: false,
  busy: false,
  error: '',
}

let sheet: ReturnType<typeof open> | undefined
const open = (props: Partial<PromoSupportSheetProps>) => mount(HomePromoSupportSheet, { props: { ...given, ...props } })
// Tests assign what they mount to sheet, so it is unmounted here even when an expectation fails.
afterEach(() => sheet?.unmount())

/** What can be pressed at the sheet's lower edge; a "!" marks what can't be. */
const buttons = () =>
  sheet?.findAll('footer button').map((button) => button.text() + ('disabled' in button.attributes() ? '!' : ''))

const want = { viewerCount: 3, limit: 5, totalCount: 2000, canContribute: false }

// Each row gives the props, all footer buttons in order, and a text found somewhere in the sheet.
// Amounts are in hundredths: 990 reads 9.9元, and a refund of 5000 with 2000 already returned
// leaves ¥30.00 to come.
it.each<[string, Partial<PromoSupportSheetProps>, string[], string]>([
  ['amounts', {}, ['确认赞助 ¥19.9'], '9.9元'],
  [
    'amounts that are still read',
    { sponsorship: null, selectedAmount: null, busy: true },
    ['确认赞助读取中…'],
    '我赞助',
  ],
  [
    'a story that needs no more sponsors',
    { sponsorship: { ...sponsorship, canSponsor: false, reason: 'full' } },
    ['该故事赞助名额已满!'],
    '该故事赞助名额已满',
  ],
  ['the wallets', { stage: 'payment' }, ['立即支付 ¥19.9'], '赞助《雨停之前》承制费预付金'],
  [
    'an order that may be there already',
    { stage: 'payment', canPay: false, lockedSponsorAttempt: true },
    ['核对赞助订单'],
    '¥19.9',
  ],
  [
    'an order that can still be paid',
    { stage: 'result', order: { ...order, state: 'pending' }, canResumePayment: true },
    ['查询支付结果', '继续付款'],
    '请勿重复支付',
  ],
  [
    'a refund on its way',
    { stage: 'result', order: { ...order, state: 'refunding', refundDueMinor: 5000, refundedMinor: 2000 } },
    ['查询退款进度'],
    '待退回 ¥30.00',
  ],
  ['a paid order', { stage: 'result', order: { ...order, state: 'paid' } }, ['查看订单', '完成'], '支付完成'],
  ['a failed order', { stage: 'result', order: { ...order, state: 'failed' } }, ['暂不支付', '重新支付'], '支付失败'],
  ['wishes', { kind: 'want', want }, ['不再提示', '我知道了'], '已贡献 3/5 次我想看，该视频已停止收集'],
  ['the last wish', { kind: 'want', want: { ...want, viewerCount: 5 } }, ['不再提示', '我知道了'], '，已达上限'],
  ['a lost wish', { kind: 'want', error: '本次贡献暂未确认，请重试' }, ['重试', '我知道了'], '请重试'],
])('offers what can be done next: %s', (_name, props, labels, text) => {
  sheet = open(props)
  expect(buttons()).toEqual(labels)
  expect(sheet.text()).toContain(text)
})

it('says once why nothing can be paid', () => {
  const paymentMethods = [{ id: 'wechat', label: '微信支付', icon: '', disabled: true, disabledReason: BLOCKED }]
  sheet = open({ stage: 'payment', canPay: false, blockedPaymentMessage: BLOCKED, paymentMethods } as object)
  // Splitting at the message gives two parts only if it occurs exactly once, although both the
  // method and the sheet are given it.
  expect(sheet.text().split(BLOCKED)).toHaveLength(2)
})

it('opens no wallet for the second of two quick taps on an amount', async () => {
  // The time is set by hand: the first tap falls at 0, the second at 200 ms must be ignored, and
  // the third at 600 ms must count.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const shown = (sheet = open({}))
  const tapBelow = () => shown.get('footer button').trigger('click')
  await tapBelow()
  // Stands in for the parent's answer to confirmAmount. The pay button now sits where the amount
  // was confirmed, which is how a double tap could reach it.
  await shown.setProps({ stage: 'payment' })
  clock.mockReturnValue(200)
  await tapBelow()
  // Noted before the third tap, since emitted() keeps collecting and would later contain the
  // permitted pay as well.
  const hasPaidHastily = 'pay' in shown.emitted()
  clock.mockReturnValue(600)
  await tapBelow()
  clock.mockRestore()
  // [[]] means one event without arguments, so each of the two was emitted exactly once.
  expect([hasPaidHastily, shown.emitted('confirmAmount'), shown.emitted('pay')]).toEqual([false, [[]], [[]]])
})

it('waits on the one button that was pressed', async () => {
  const shown = (sheet = open({ stage: 'result', order: { ...order, state: 'pending' }, canResumePayment: true }))
  const waiting = () => shown.findAll('footer button').map((button) => button.attributes('aria-busy'))
  // The press has to come before busy is set: busy alone doesn't say which of the two buttons is
  // waiting.
  await shown.get('footer button:last-child').trigger('click')
  await shown.setProps({ busy: true })
  expect([shown.emitted('resumePayment'), waiting()]).toEqual([[[]], [undefined, 'true']])
})

it('tells which button of the rail was tapped, and nothing below it', async () => {
  const onCardTap = vi.fn<() => void>()
  const props = { wantCount: 2, sponsored: true }
  // The rail lies inside an element with its own click handler, so a click that bubbled out of a
  // button would be noticed.
  const card = mount(() => h('div', { onClick: onCardTap }, h(HomePromoActions, props)))
  const rail = card.findComponent(HomePromoActions)
  for (const button of rail.findAll('button')) await button.trigger('click')
  expect(rail.emitted('activate')).toEqual([['want'], ['sponsor'], ['endorse'], ['accompany']])
  expect(onCardTap).not.toHaveBeenCalled()
  expect(rail.find('button').attributes('aria-label')).toBe('我想看，已贡献 2 次')
})
