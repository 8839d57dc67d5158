/*
 * Drives the detail page of a production order against a posed phone and server, from the first
 * reading through paying, cancelling and coming back. openOrder sets the page up, press plays the
 * buyer, and the tests compare what the page says with the payments in the server's books and the
 * navigations noted in ledTo. Time is faked, so whatever waits on a timer stands still until pass
 * moves the clock. The phone and ledTo are made anew before each test, and faults or poses have to
 * be set before the press they are meant to disturb.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { coverApp } from '../../../../../dev/posed-phone/cover-app'
import type { Pose } from '../../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import ProductionOrderDetailScreen from './ProductionOrderDetailScreen.vue'
import { useProductionOrder } from './use-production-order'

const ORDER = '/api/v1/production-orders/*'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let ledTo: string[]
beforeEach(async () => {
  vi.useFakeTimers()
  messages.setDrawn(true)
  phone = await openBuyerPhone('linwan')
  await phone.call('/dev/finance', { funding: 'multi' })
  ledTo = []
  // No page is really opened. A navigation is noted and answered as a success; a back is answered
  // too but leaves no note, so it can't upset the checks on ledTo.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') ledTo.push(`${call.kind} ${call.url}`)
    return { ok: true }
  })
})
afterEach(() => phone.finish())
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function openOrder(name = 'awaiting', more: Record<string, string> = {}) {
  const page = openPageSetup(useProductionOrder, { id: `production-${name}`, ...more })
  page.followApp()
  // Gives the first reading time to land before a test looks at the view.
  await pass(100)
  const { view, ways, wallets } = page.result
  return {
    ...page,
    ways,
    view,
    // The status is undefined while no order is shown.
    says: () => [view.value.item?.status, view.value.actionMessage],
    /** Presses the button and gives the answer that the question asks for. */
    async press(way: 'pay' | 'cancel', answer: 'confirmed' | 'back' = 'confirmed'): Promise<void> {
      // Not awaited, because the questions it raises are answered by the lines below; waiting here
      // could leave them unanswered for good.
      void ways[way]()
      await pass(100)
      // Whichever question the press raised, a modal or the choice of a wallet, gets its answer.
      // Without a modal the optional call does nothing.
      messages.state.modals[0]?.answer(answer === 'back' ? 'cancelled' : 'confirmed')
      if (answer === 'back') wallets.close()
      else wallets.confirm()
      // Ten faked seconds leave room for the wallet and for the check after it, also when the
      // wallet never answers; a cancel needs only a tenth of a second.
      await pass(way === 'pay' ? 10_000 : 100)
    },
  }
}
/**
 * Mounts the screen with a given view, reads the labels of its filled buttons and unmounts it
 * again, so a test can ask what the buyer is urged to do.
 */
function findRedButtons(props: InstanceType<typeof ProductionOrderDetailScreen>['$props']): string[] {
  const screen = mount(ProductionOrderDetailScreen, { props })
  const labels = screen.findAll('.app-button--filled').map((button) => button.text())
  screen.unmount()
  return labels
}

/**
 * Counts from the server's books and not from the page, so paying twice would show as 2 whatever
 * the buyer is told.
 */
const countPaid = async (): Promise<number> => {
  const { payments } = await phone.readBooks()
  return payments.filter(({ payableId, captured }) => payableId === 'production-awaiting' && captured).length
}
/**
 * One fault for one request. With drop-request the wish never reaches the server; with drop-answer
 * the server acts on it and only the reply is lost, so the page knows equally little in both cases
 * while the order differs.
 */
const lost = (step: string, does: 'drop-answer' | 'drop-request'): FaultOrder => ({
  path: `${ORDER}${step}`,
  does,
  times: 1,
})

it('lets its buyer pay in a wallet that covers the app, and says so when they are back', async () => {
  const page = await openOrder()
  expect(page.says()).toEqual(['待付款', ''])
  await page.press('pay')
  expect([page.says(), page.view.value.step, await countPaid()]).toEqual([['已付款', ''], null, 1])
})

const UNCLEAR = '支付结果暂未确认，请刷新订单状态。'
// The last column is what the first press leaves behind. The first three rows stay unclear, the
// other three are found to be paid. Then the wallet is set to pay and the button pressed again:
// every row must end at 已付款 with exactly one captured payment, so in the paid rows the second
// press must not charge again.
it.each<[name: string, pose: Partial<Pose>, fault: FaultOrder | null, told: string[]]>([
  ['the wallet was left without paying', { wallet: 'cancels' }, null, ['待付款', UNCLEAR]],
  ['the checkout is lost', {}, lost('/checkout', 'drop-request'), ['待付款', UNCLEAR]],
  ['the answer to the checkout is lost', {}, lost('/checkout', 'drop-answer'), ['待付款', UNCLEAR]],
  ['the wallet never answers', { walletAnswer: 'never' }, null, ['已付款', '']],
  ['the check of the payment is lost', {}, lost('/reconcile', 'drop-request'), ['已付款', '']],
  ['the answer to that check is lost', {}, lost('/reconcile', 'drop-answer'), ['已付款', '']],
])('says what is true, and is paid once, when %s', async (_name, pose, fault, told) => {
  Object.assign(phone.pose, pose)
  if (fault) await phone.fail(fault)
  const page = await openOrder()
  await page.press('pay')
  expect(page.says()).toEqual(told)
  phone.pose.wallet = 'pays'
  await page.press('pay')
  expect([page.says(), await countPaid()]).toEqual([['已付款', ''], 1])
})

it('tells its buyer to wait while the server still counts what friends have given', async () => {
  await phone.fail({
    path: `${ORDER}/checkout`,
    does: 'refuse',
    status: 409,
    code: 'support_funds_unconfirmed',
    times: 1,
  })
  const page = await openOrder()
  await page.press('pay')
  expect(page.says()).toEqual(['待付款', '正在核对亲友赞助的到账顺序，请稍后重试。'])
})

/** Somebody stands in the wallet and has not decided yet. */
async function payInWallet(): Promise<void> {
  // The posed wallet keeps its button in a shadow root, which a plain query on the document can't
  // look into.
  document.querySelector('posed-wallet')?.shadowRoot?.querySelector('button')?.click()
  await pass(10_000)
}

it('reads the order when its buyer comes back from a wallet after minutes', async () => {
  phone.pose.wallet = 'asks'
  const page = await openOrder()
  await page.press('pay')
  // Two more minutes pass with the wallet undecided, so the page has to learn of the payment long
  // after it asked for it.
  await pass(120_000)
  await payInWallet()
  expect([page.says(), page.view.value.actionNeedsRead]).toEqual([['已付款', ''], false])
})

it('knows of the payment after the app was killed behind the wallet', async () => {
  phone.pose.wallet = 'asks'
  await (await openOrder()).press('pay')
  // Closing the setups stands for the killed app. The wallet stays in the document and can still
  // be paid in, and the page opened afterwards has nothing but the server to learn from.
  closePageSetups()
  await payInWallet()
  expect((await openOrder()).says()).toEqual(['已付款', ''])
})

it('asks nobody for money who has paid while the payment service is silent', async () => {
  await phone.call('/dev/finance', { isProviderSilent: true })
  const page = await openOrder()
  await page.press('pay')
  // The order still reads 待付款, yet the only filled button is the one that refreshes: while the
  // outcome is open, paying again must not be what the page urges.
  const unconfirmed = [['待付款', UNCLEAR], ['刷新订单状态']]
  const shown = (one = page) => [one.says(), findRedButtons(one.view.value)]
  expect(shown()).toEqual(unconfirmed)
  await page.ways.refresh()
  expect([...shown(), messages.state.toast?.text]).toEqual([...unconfirmed, '订单状态暂无变化。'])
  // Coming back to the page, and below opening a fresh one, must both keep the warning, so it
  // can't rest on the memory of a single page.
  page.hide()
  page.show()
  await pass(100)
  expect(shown()).toEqual(unconfirmed)

  closePageSetups()
  const next = await openOrder()
  expect(shown(next)).toEqual(unconfirmed)
  await phone.call('/dev/finance', { isProviderSilent: false })
  await next.ways.refresh()
  expect([next.says(), await countPaid()]).toEqual([['已付款', ''], 1])
})

it('knows only from a check that an order which was begun before a restart may have been paid', async () => {
  await phone.call('/dev/finance', { isProviderSilent: true })
  // No button has been pressed here: the page is unclear from its first reading. Once the provider
  // answers again and nothing turns out to be paid, 继续支付 comes back.
  const page = await openOrder('confirming')
  const shown = () => [page.says(), findRedButtons(page.view.value)]
  expect(shown()).toEqual([['待付款', UNCLEAR], ['刷新订单状态']])
  await phone.call('/dev/finance', { isProviderSilent: false })
  await page.ways.refresh()
  expect(shown()).toEqual([['待付款', ''], ['继续支付']])
})

it('answers whoever cancels or pays while the payment service is silent, until they look again', async () => {
  await phone.call('/dev/finance', { isProviderSilent: true })
  const page = await openOrder()
  await page.press('pay')
  const shown = () => [page.view.value.actionMessage, findRedButtons(page.view.value)]
  await page.press('cancel')
  // The message of the latest action replaces that of the payment. The refresh below brings
  // UNCLEAR back, because the payment itself is still undecided.
  expect(shown()).toEqual(['取消结果未确认，请核对订单状态。', ['刷新订单状态']])
  await page.ways.refresh()
  expect(shown()).toEqual([UNCLEAR, ['刷新订单状态']])
  // With both channels closed a press on pay gets a message of its own, but the filled button
  // stays the refresh: the earlier payment is still in doubt.
  await phone.call('/dev/finance', { closedChannels: ['wechat', 'alipay'] })
  await page.press('pay')
  expect(shown()).toEqual(['当前暂时没有可用的支付方式。', ['刷新订单状态']])
  await phone.call('/dev/finance', { isProviderSilent: false })
  await page.ways.refresh()
  expect([page.says(), await countPaid()]).toEqual([['已付款', ''], 1])
})

it('tells nobody else what was paid, and its buyer as soon as they are back', async () => {
  phone.pose.wallet = 'asks'
  const page = await openOrder()
  await page.press('pay')
  // Another account signs in while the wallet is open. The payment goes through, but the page must
  // empty itself for the stranger and fill again for its buyer without a press on refresh.
  await phone.signInAs('xiaoman')
  await payInWallet()
  expect([page.view.value.item, page.view.value.message]).toEqual([null, '这笔订单已不可访问。'])
  await phone.signInAs('linwan')
  await pass(100)
  expect([page.says(), await countPaid()]).toEqual([['已付款', ''], 1])
})

it('takes no money for a story that is filmed under another order, and says so at once', async () => {
  const page = await openOrder()
  const { sourceVersionId } = page.view.value.item?.production ?? {}
  const client = getConsumerApiClient()
  // Bound before the spy takes its place; calling client.request inside the mock would run the
  // mock again without end.
  const request = client.request.bind(client)
  vi.spyOn(client, 'request').mockImplementation(async (path, options) => {
    const items = [{ orderId: 'film', state: 'delivered', sourceVersionId }]
    const reply = await request(path, options)
    // Only the listing, told apart by the question mark after its path, has its data replaced by
    // an order for the same sourceVersionId. Other requests keep their real reply.
    return path.startsWith('/api/v1/production-orders?') ? { ...reply, data: { items } } : reply
  })
  const told = { filmed: true, actionMessage: '这部故事已有视频订单，无需再次付款，可以取消这笔订单。' }
  await page.press('pay')
  expect([page.view.value, await countPaid()]).toMatchObject([told, 0])
  // The page opened anew has to find the other order by itself, before anything is pressed.
  closePageSetups()
  const next = await openOrder()
  expect(next.view.value).toMatchObject(told)
  await next.press('cancel')
  expect(isOrderedAnew()).toBe(true)
})

it('confirms an order that costs nothing, without a wallet', async () => {
  const page = await openOrder('covered')
  expect(page.says()).toEqual(['待确认', ''])
  await page.press('pay')
  expect(page.says()).toEqual(['已确认', ''])
})

/**
 * True only if there was exactly one navigation, a redirect to the purchase page that names this
 * order in reorderFrom, and the toast says 订单已取消. With an empty ledTo the way falls back to an
 * empty text, which the pattern refuses. Tests further up may use it, since their bodies run after
 * the whole file has been evaluated.
 */
const isOrderedAnew = (): boolean => {
  const [way = ''] = ledTo
  const isPurchase = /^redirect \/pages\/me\/pro-production-purchase\?.*reorderFrom=production-awaiting$/.test(way)
  return isPurchase && ledTo.length === 1 && messages.state.toast?.text === '订单已取消'
}

it('leads whoever cancels to a new order, also when the answer is lost', async () => {
  const page = await openOrder()
  await phone.fail(lost('/cancel', 'drop-answer'))
  await page.press('cancel')
  expect(isOrderedAnew()).toBe(true)
})

it('can be cancelled again when the wish never arrived', async () => {
  const page = await openOrder()
  // The order stays open on the server, so the page must neither lead on nor block the button: the
  // second press is the one that cancels.
  await phone.fail(lost('/cancel', 'drop-request'))
  await page.press('cancel')
  expect([page.says(), ledTo]).toEqual([['待付款', '取消结果未确认，请核对订单状态。'], []])
  await page.press('cancel')
  expect(isOrderedAnew()).toBe(true)
})

it('leads on as soon as it can be read that the order was cancelled', async () => {
  const page = await openOrder()
  await phone.fail(lost('/cancel', 'drop-answer'))
  // The cancellation takes place, but its answer and the next two readings are lost, so the page
  // can't know of it yet.
  await phone.fail({ path: ORDER, method: 'GET', does: 'drop-request', times: 2 })
  await page.press('cancel')
  expect(page.says()).toEqual(['待付款', '暂时无法核对处理结果，请刷新订单状态。'])
  // As long as the outcome is unread, a press on pay must not charge: no navigation and no
  // captured payment. The refresh then reads the order and leads on.
  await page.press('pay')
  expect([ledTo, await countPaid()]).toEqual([[], 0])
  await page.ways.refresh()
  await pass(100)
  expect(isOrderedAnew()).toBe(true)
})

it('says that the order is being read to whoever has asked for that', async () => {
  const { view } = await openOrder()
  // The flags are laid over a real view by hand. With no step under way the busy mark belongs to
  // the refresh button; with a cancel under way it moves to the cancel button.
  const waiting = (step: 'cancel' | null) =>
    mount(ProductionOrderDetailScreen, { props: { ...view.value, actionNeedsRead: true, loading: true, step } })
      .findAll('[aria-busy]')
      .map((button) => button.text())
  expect([waiting(null), waiting('cancel')]).toEqual([['刷新订单状态 刷新中…'], ['取消订单 取消中…']])
})

it('answers whoever asks how the order stands, also when it can’t be read or nothing has changed', async () => {
  const page = await openOrder()
  await phone.fail(lost('/cancel', 'drop-request'))
  await phone.fail({ path: ORDER, method: 'GET', does: 'drop-request' })
  await page.press('cancel')
  await page.ways.refresh()
  expect(messages.state.toast?.text).toBe('暂时无法读取这笔订单，请重试。')
  // The fault on reading was given no count, so the faults are cleared before the page is asked to
  // read again.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  await page.ways.refresh()
  expect([messages.state.toast?.text, page.view.value.actionNeedsRead]).toEqual(['订单状态暂无变化。', false])
})

it('leads on once when the answer comes after its buyer has looked elsewhere', async () => {
  const page = await openOrder()
  // The answer takes five seconds, but hiding and showing the page reads the order sooner and
  // leads on. When the late answer arrives after all, it must not navigate a second time.
  await phone.fail({ path: `${ORDER}/cancel`, does: 'answer-late', delayMs: 5000 })
  await page.press('cancel')
  page.hide()
  page.show()
  await pass(100)
  expect(isOrderedAnew()).toBe(true)
  await pass(5000)
  expect(ledTo).toHaveLength(1)
})

it('cancels also for whoever has looked into another app while the question was open', async () => {
  const page = await openOrder()
  // Called directly because press would answer the question at once; here it has to stay open
  // while another app covers this one for five seconds.
  void page.ways.cancel()
  await coverApp(() => pass(5000))
  await pass(100)
  messages.state.modals[0]?.answer('confirmed')
  await pass(100)
  expect(isOrderedAnew()).toBe(true)
})

it('changes nothing for whoever thinks better of it', async () => {
  const page = await openOrder()
  await page.press('cancel', 'back')
  await page.press('pay', 'back')
  expect([page.says(), page.view.value.step, ledTo, await countPaid()]).toEqual([['待付款', ''], null, [], 0])
})

it('never says cancelled when the money has been taken', async () => {
  phone.pose.wallet = 'asks'
  const page = await openOrder()
  await page.press('pay')
  page.show()
  // With a check lost, the page may not know yet that the money was taken when cancel is pressed.
  // It has to end at 已付款 and must not lead to a new order.
  await phone.fail({ path: `${ORDER}/reconcile`, does: 'drop-request' })
  await payInWallet()
  await page.press('cancel')
  expect([page.says(), ledTo]).toEqual([['已付款', ''], []])
})

it('only shows an order that is opened to be looked at', async () => {
  const page = await openOrder('confirming', { viewOnly: '1' })
  await page.press('pay')
  await page.press('cancel')
  // Looks through what the phone has sent: a page opened with viewOnly must not even ask for a
  // check of the payment.
  const asked = phone.sent.filter(({ path }) => /checkout|cancel|reconcile/.test(path))
  expect([page.says(), asked]).toEqual([['待付款', ''], []])
})

it('keeps what was shown when its buyer comes back without a network', async () => {
  const page = await openOrder()
  page.hide()
  // Without a count the fault goes on, so no reading succeeds after the return. The order already
  // shown has to stay, without an error message.
  await phone.fail({ path: '/api/*', does: 'drop-request' })
  page.show()
  await pass(1000)
  expect([page.says(), page.view.value.message]).toEqual([['待付款', ''], ''])
})

const OVER = ['查看所有订单', '查看关联故事']
// The captions follow what counts as paid: awaiting, closed and cancelled orders show 订单金额, a
// disputed one 原支付金额, and a gift 实付金额 although it is ¥0.00.
it.each([
  ['awaiting', '待付款', '订单金额¥285.00', ['取消订单', '继续支付']],
  ['covered', '待确认', '订单金额¥0.00', ['取消订单', '确认下单']],
  ['confirming', '待付款', '订单金额¥285.00', ['取消订单', '继续支付']],
  ['paid', '已付款', '实付金额¥285.00', OVER],
  ['accepted', '已接单', '实付金额¥285.00', OVER],
  ['filming', '制作中', '实付金额¥285.00', OVER],
  ['disputed', '支付争议待核验', '原支付金额¥285.00', OVER],
  ['delivered', '已交付', '实付金额¥285.00', OVER],
  ['gift', '已交付', '实付金额¥0.00', OVER],
  ['rejected', '未接单', '实付金额¥285.00', OVER],
  ['refunded', '已退款', '实付金额¥285.00', OVER],
  ['closed', '已关闭', '订单金额¥285.00', OVER],
  ['cancelled', '已取消', '订单金额¥285.00', OVER],
])('shows an order as it stands, with what can be done about it: %s', async (name, state, amount, buttons) => {
  const { view } = await openOrder(name)
  const screen = mount(ProductionOrderDetailScreen, { props: view.value })
  // The text of the summary joins state and amount without a space, as in 待付款订单金额¥285.00.
  expect(screen.get('.summary').text()).toBe(state + amount)
  expect(screen.findAll('.frame__foot button').map((button) => button.text())).toEqual(buttons)
  screen.unmount()
})
