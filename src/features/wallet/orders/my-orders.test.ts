/*
 * Runs the list of a user's orders against a simulated phone and its server, and compares what
 * list and detail tell. The helper opens the page's logic on a tab and waits until no reading is
 * running. Tests then change the server through its development calls, make requests fail, switch
 * tabs or accounts, or leave the page and return. Expected counts and amounts rest on the sample
 * orders of the account signed in at the start.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import type { FaultOrder } from '../../../../service/fault-orders'
import { fetchPointOrder } from '../payments/point-order-checkout'
import { describeHotPromoOrder } from './hot-promo-facts'
import MyOrdersScreen from './MyOrdersScreen.vue'
import { loadOrderDetail } from './order-detail'
import { orderStatusLabel } from './order-item'
import { useMyOrders } from './use-my-orders'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('buttons', 'linwan')
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

const fail = (fault: FaultOrder) => phone.call('/dev/faults', fault)
async function openOrders(tab = '') {
  const page = openPageSetup(useMyOrders, { tab })
  const { list } = page.result
  // Polls until no read is running, whether it succeeded or failed, so a test must look at failed
  // itself. It has to be awaited after whatever starts a read, or the old list is compared.
  const settle = () => expect.poll(() => list.value.running).toBeNull()
  await settle()
  return {
    ...page,
    ...page.result,
    settle,
    // A function, so that each call reads the list as it is then. A plain array would keep the ids
    // from when the page opened.
    ids: () => list.value.items.map(({ id }) => id),
    // Hiding and showing the page is what makes it read its orders again, as when somebody returns
    // from an order.
    async comeBack(): Promise<void> {
      page.hide()
      page.show()
      await settle()
    },
  }
}

it('tells each production as it stands, and what its buyer can do about it', async () => {
  const { list } = await openOrders('production')
  const told = await Promise.all(
    list.value.items.map(async (order) => {
      const detail = await loadOrderDetail('production', order.id)
      const { status, production } = detail.ok ? detail.data : {}
      // When the detail can't be loaded, both become undefined, so the row fails the comparison
      // instead of passing by chance.
      const [toPay, canCancel] = [production?.pendingAmountMinor, production?.canCancelPending]
      return [order.id.replace('production-', ''), order.amountLabel, orderStatusLabel(order), status, toPay, canCancel]
    }),
  )
  // List and detail may differ on purpose. 'covered' waits for payment in the list, but its detail
  // has 0 to pay and waits for confirmation, and 'disputed' is named as such only in the detail.
  // 28_500 fen are the ¥285.00 of the label, and null means that no amount is pending.
  expect(told).toEqual([
    ['awaiting', '¥285.00', '待付款', '待付款', 28_500, true],
    ['covered', '¥0.00', '待付款', '待确认', 0, true],
    ['confirming', '¥285.00', '待付款', '待付款', 28_500, true],
    ['paid', '¥285.00', '已付款', '已付款', null, false],
    ['accepted', '¥285.00', '已接单', '已接单', null, false],
    ['filming', '¥285.00', '制作中', '制作中', null, false],
    ['disputed', '¥285.00', '制作中', '支付争议待核验', null, false],
    ['delivered', '¥285.00', '已交付', '已交付', null, false],
    ['gift', '¥0.00', '已交付', '已交付', null, false],
    ['rejected', '¥285.00', '未接单', '未接单', null, false],
    ['refunded', '¥285.00', '已退款', '已退款', null, false],
    ['closed', '¥285.00', '已关闭', '已关闭', null, false],
    ['cancelled', '¥285.00', '已取消', '已取消', null, false],
  ])
})

// The order goes from awaiting payment to unconfirmed and back as the payment provider falls
// silent and answers again. The test never reloads the list: reading the single order must be
// enough to change its label there.
it('asks nobody for money for points while nobody knows whether they have paid', async () => {
  const order = await phone.call('/api/v1/point-orders', { packageId: 'points-60', idempotencyKey: 'one-wish' })
  const orderId = String(order.orderId)
  await phone.call(`/api/v1/point-orders/${orderId}/checkout`, { channel: 'wechat' })
  const { list } = await openOrders('points')
  const state = () => list.value.items.filter(({ id }) => id === orderId).map(orderStatusLabel)
  expect(state()).toEqual(['待付款'])
  await phone.call('/dev/finance', { isProviderSilent: true })
  await fetchPointOrder(orderId, true)
  expect(state()).toEqual(['待确认'])
  await phone.call('/dev/finance', { isProviderSilent: false })
  await fetchPointOrder(orderId, true)
  expect(state()).toEqual(['待付款'])
})

it('tells each promotion as it stands, and only money that was paid as paid', async () => {
  const { list } = await openOrders('gifts')
  const told = await Promise.all(
    list.value.items.slice(0, 7).map(async (order) => {
      const detail = await loadOrderDetail('hot-promo', order.id)
      const rows = detail.ok ? describeHotPromoOrder(detail.data).rows : []
      const valueOf = (label: string) => rows.find((row) => row.label === label)?.value
      const money = ['支付金额', '支付状态', '退款状态', '已退款金额'].map(valueOf)
      return [order.id.replace('promotion-', ''), orderStatusLabel(order), ...money]
    }),
  )
  // An unpaid order shows a dash and not its price, also once it is cancelled. The refunded one is
  // closed yet still reads as paid, with the refund in rows of its own. A simulated payment shows
  // its amount but is named as simulated.
  expect(told).toEqual([
    ['waiting', '待支付', '-', '未支付', undefined, undefined],
    ['simulated', '待助推', '¥28.00', '模拟支付成功', undefined, undefined],
    ['running', '助推中', '¥128.00', '已支付', undefined, undefined],
    ['completed', '已完成', '¥9.00', '已支付', undefined, undefined],
    ['broken', '助推异常', '¥28.00', '已支付', undefined, undefined],
    ['refunded', '已关闭', '¥128.00', '已支付', '已退款', '¥128.00'],
    ['cancelled', '已关闭', '-', '未支付', undefined, undefined],
  ])
})

// Every request fails on return, so what is shown can only be what was read before. The known
// length is compared as well, as two empty lists would also be equal.
it('keeps what was shown when somebody comes back without a network', async () => {
  const orders = await openOrders('points')
  const known = orders.ids()
  await fail({ path: '/api/v1/*', does: 'drop-request' })
  await orders.comeBack()
  expect([known.length > 0, orders.ids()]).toEqual([true, known])
  // The other kinds were read along with the first tab, so production has its 13 orders even
  // without a network.
  orders.selectTab('production')
  expect(orders.ids()).toHaveLength(13)
})

it('stands where it was when somebody comes back from an order far down', async () => {
  const orders = await openOrders()
  expect(orders.ids()).toHaveLength(20)
  orders.loadMore()
  await orders.settle()
  // The second page brings the list from 20 to 26. Coming back must restore all of them: reading
  // only the first page again would leave 20 and lose the place.
  const known = orders.ids()
  expect(known).toHaveLength(26)
  await orders.comeBack()
  expect(orders.ids()).toEqual(known)
})

it('offers more orders also while those that are shown are read again', async () => {
  const { list } = await openOrders()
  // The list is mounted with running set to 'first', as if the first page were being read again,
  // which must not disable the button. If there is no such button, nothing is clicked and the last
  // check fails.
  const view = mount(MyOrdersScreen, {
    props: { activeTab: 'hot-promo', list: { ...list.value, running: 'first' } },
  })
  const more = view.findAll('button').find((button) => button.text().startsWith('加载更多'))
  await more?.trigger('click')
  expect(view.emitted('loadMore')).toHaveLength(1)
})

it('begins anew when the server no longer knows where the next page begins', async () => {
  const orders = await openOrders()
  // The refusal is set after the first page was read and happens once, so it hits the request for
  // the next page. The list must then recover by itself and end with all 26 orders and no error.
  await fail({ path: '/api/v1/promotion-orders', does: 'refuse', status: 422, times: 1 })
  orders.loadMore()
  await orders.settle()
  expect([orders.ids().length, orders.list.value.failed]).toEqual([26, null])
})

it('shows each kind for itself when another can’t be read', async () => {
  await fail({ path: '/api/v1/production-orders', does: 'refuse', status: 500 })
  await fail({ path: '/api/v1/promotion-orders', does: 'refuse', status: 403 })
  const orders = await openOrders()
  const told = (['hot-promo', 'production', 'points'] as const).map((tab) => {
    orders.selectTab(tab)
    // Each tab gives its failure if it has one, else its number of orders. A 403 reads as
    // 'unavailable' and a 500 as 'request-failed', while the points orders still arrive.
    return orders.list.value.failed?.why.reason ?? orders.ids().length
  })
  expect(told).toEqual(['unavailable', 'request-failed', 7])
})

it('shows nobody the orders of whoever had the phone before', async () => {
  const orders = await openOrders('points')
  await phone.signInAs('chenmo')
  // Checked before waiting: the former user's orders must be gone at once, not only when the new
  // answer is there.
  expect(orders.ids()).toEqual([])
  await orders.settle()
  // An empty page, unlike no page at all, shows that the new account's orders were really read and
  // that there are none.
  expect([orders.isAllowed.value, orders.list.value.page?.items]).toEqual([true, []])
})

it('reads no orders for those who look at what they gave to others', async () => {
  const orders = await openOrders('sponsor')
  // Counts reads of whole lists only, as the path of a single order ends with its id.
  const countReads = () => phone.sent.filter(({ path }) => path.endsWith('-orders')).length
  expect(countReads()).toBe(0)
  orders.selectTab('points')
  await orders.settle()
  // Opening one order tab reads all three kinds at once, which is why the count goes from 0 to 3.
  expect([countReads(), orders.ids().length]).toEqual([3, 7])
})
