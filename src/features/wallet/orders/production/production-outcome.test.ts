/*
 * Checks what the outcome page tells about orders in different states and where its button leads.
 * openOutcome sets the page up for an order id and waits for its reading; the tests then compare
 * the view with the expected texts and the last navigation in phone.opened. Timers are real here,
 * unlike in the tests of the detail page, and each test gets a phone of its own.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { useProductionOutcome } from './use-production-outcome'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => {
  phone = await openBuyerPhone('linwan')
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

/**
 * Thirty real milliseconds for the calls of the page to land.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 30))
async function openOutcome(orderId: string) {
  const page = openPageSetup(useProductionOutcome, { orderId })
  await settled()
  const { view, openOrder } = page.result
  // Gives undefined when there is no such row, which lets a test prove that a fact is left out.
  const read = (label: string) => view.value.facts.find((fact) => fact.label === label)?.value
  return { ...page, view, openOrder, read }
}

// The number is the count of facts: 1 where only the state is told, 9 for an open order, and 11
// for a paid one, which also has 支付状态 and 支付交易号. Orders that wait for the buyer are opened by
// redirect, the others by navigate.
it.each([
  ['awaiting', 'pending-action', '订单已创建。请在订单详情继续支付。', '待付款', 9, 'redirect'],
  ['covered', 'pending-action', '承制费已全额抵扣。请在订单详情确认下单。', '待确认', 9, 'redirect'],
  [
    'confirming',
    'unknown-outcome',
    '支付结果确认中，请勿重复付款。你可以在我的订单中查看进度。',
    '处理中',
    1,
    'navigate',
  ],
  ['paid', 'success', '承制订单已付款，你可以在我的订单中查看后续制作进度。', '已付款', 11, 'navigate'],
  ['accepted', 'unknown-outcome', '订单状态已更新，请在我的订单中查看详情。', '处理中', 1, 'navigate'],
  ['cancelled', 'blocked_by_env', '订单已取消。', '已取消', 1, 'navigate'],
])('tells the buyer of a production how it stands: %s', async (name, kind, detail, state, rows, way) => {
  const orderId = `production-${name}`
  const { view, read, openOrder } = await openOutcome(orderId)
  expect([view.value.kind, view.value.detail, read('订单状态')]).toEqual([kind, detail, state])
  expect(view.value.facts).toHaveLength(rows)
  await openOrder()
  expect(phone.opened.at(-1)).toBe(`${way} /pages/me/production-order-detail?id=${orderId}`)
})

it('says that an order costs nothing once friends have paid for all of it', async () => {
  const orderId = 'production-covered'
  // Confirms the order before the page opens. No payment comes of it, which is why 支付状态 is
  // expected to be undefined below.
  await phone.call(`/api/v1/production-orders/${orderId}/checkout`, { channel: 'none', expectedAmountMinor: 0 })
  const { view, read } = await openOutcome(orderId)
  expect([view.value.successHeading, view.value.detail, view.value.sandboxNotice]).toEqual([
    '承制订单已确认',
    '承制订单已确认，你可以在我的订单中查看制作进度。',
    '',
  ])
  expect([read('订单状态'), read('支付金额'), read('支付状态')]).toEqual(['已确认', '¥0.00', undefined])
})

it('keeps what it has shown when it is seen again without a network', async () => {
  const first = await openOutcome('production-paid')
  await phone.fail({ path: '/api/v1/production-orders/*', does: 'drop-request' })
  // The first page already holds an answer and must keep it when the new reading fails; the second
  // never had one and can only say that the outcome is unknown.
  first.show()
  const second = await openOutcome('production-paid')
  expect([first, second].map(({ view }) => view.value.kind)).toEqual(['success', 'unknown-outcome'])
})

// Without an id there is no order to open, so the way leads to the list of orders. An id that
// can't be read still leads to its detail page.
it.each([
  ['', '未找到这笔订单，请从我的订单重新进入。', 'navigate /pages/me/my-orders'],
  [
    'of-others',
    '暂时无法确认订单状态，请稍后查看我的订单。',
    'navigate /pages/me/production-order-detail?id=of-others',
  ],
])('leads on from an order that nobody can read: "%s"', async (orderId, detail, way) => {
  const { view, openOrder } = await openOutcome(orderId)
  expect([view.value.kind, view.value.detail, view.value.facts]).toEqual(['unknown-outcome', detail, []])
  await openOrder()
  expect(phone.opened.at(-1)).toBe(way)
})
