/*
 * Plays whole purchases through the page's setup function against a simulated phone and service,
 * without drawing a page. The checks look from three sides: at the view that the page would show,
 * at the books of the service, and at the notes in the phone's storage. Pages that would open are
 * merely written down, so a test opens the outcome or order page itself when its buyer is meant to
 * read it. Time is faked throughout, and nothing that waits for a timer goes on until a test lets
 * time pass.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { storage } from '@/platform/storage'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { Pose } from '../../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { useProductionOrder } from '../../orders/production/use-production-order'
import { useProductionOutcome } from '../../orders/production/use-production-outcome'
import { useProductionPurchase } from './use-production-purchase'

const VERSION = 'told-sewing-machine-v1'
const ORDERS = '/api/v1/production-orders'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let opened: string[]
beforeEach(async () => {
  vi.useFakeTimers()
  phone = await openBuyerPhone('heqingshan')
  await phone.call('/dev/finance', { funding: 'multi' })
  opened = []
  // Stands in for the navigation and reports success. Ways back aren't recorded, so the last entry
  // is the page that was opened last.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return { ok: true }
  })
})
afterEach(() => phone.finish())
/**
 * The async variant also lets promises settle between timers, which the chains of requests here
 * need.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function openPurchase(
  query: Record<string, string> = { sourceVersionId: VERSION },
  { isElsewhere = false } = {},
) {
  const page = openPageSetup(useProductionPurchase, query)
  if (!isElsewhere) page.followApp()
  await pass(100)
  const { view, ways } = page.result
  return {
    ...page,
    ways,
    // A function, because a value read once would stay as it was before the next step.
    view: () => view.value,
    async buy(): Promise<void> {
      // Not awaited: the purchase waits for timers that move in the next line, so awaiting it here
      // would hang.
      void ways.submit()
      await pass(10_000)
    },
  }
}
/**
 * One entry for each order in the books, so the length shows whether a story was sold twice.
 */
const readStates = async () => (await phone.readBooks()).productions.map(({ state }) => state)
/**
 * Counts payments that took money, not attempts.
 */
const countPaid = async () => (await phone.readBooks()).payments.filter(({ captured }) => captured).length
/**
 * The prefix covers the lists for both kinds of funds and for whichever buyer is signed in.
 */
const notes = () => storage.keys().filter((key) => key.startsWith('lumo.production.submissions'))
/**
 * Happens once, so a repeated request gets through. A dropped request never reaches the books,
 * while with a dropped answer the order may exist and the app doesn't know it.
 */
const lost = (path: string, does: 'drop-answer' | 'drop-request', method = 'POST'): FaultOrder => ({
  path,
  does,
  method,
  times: 1,
})

/** From now on the server lists this one order. */
function listFilm(order: object): void {
  const client = getConsumerApiClient()
  // Bound before the spy takes its place. Calling client.request inside the mock would call the
  // mock itself.
  const request = client.request.bind(client)
  vi.spyOn(client, 'request').mockImplementation(async (path, options) => {
    const reply = await request(path, options)
    // The question mark limits this to the list. Creating an order or asking for a single one
    // still gets the real reply.
    return path.startsWith(`${ORDERS}?`) ? { ...reply, data: { items: [order], nextCursor: null } } : reply
  })
}

/** From now on the server lists so many stories, twenty at a time. */
function listStories(count: number): void {
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  vi.spyOn(client, 'request').mockImplementation(async (path, options) => {
    // The simulated service is asked without the made-up cursor, and its reply serves as the mould
    // for the pages built below.
    const reply = await request(path.replace(/&cursor=\d+/, ''), options)
    if (!path.includes('/mine-stories?')) return reply
    const [story] = (reply.data as { items: object[] }).items
    // The first request has no cursor; get then gives null, which Number turns into 0.
    const from = Number(new URLSearchParams(path.split('?')[1]).get('cursor'))
    const all = Array.from({ length: count }, (_, at) => ({
      ...story,
      assetId: `s${at}`,
      versionId: `v${at}`,
      productionVersionId: `v${at}`,
    }))
    // With 50 stories the cursors are 20 and 40. At 40 the next start would be 60, which is past
    // the end, so null closes the list.
    const nextCursor = from + 20 < count ? String(from + 20) : null
    return { ...reply, data: { items: all.slice(from, from + 20), nextCursor } }
  })
}

// 20 stories come at the opening and 20 more with the first call. If coming back threw the place
// away, the last call would end at 40 again and not at 50.
it('goes on with further stories where its buyer was before they looked at another page', async () => {
  listStories(50)
  const page = await openPurchase({})
  await page.ways.loadMoreSources()
  expect(page.view().sources).toHaveLength(40)
  page.hide()
  page.show()
  await pass(1000)
  await page.ways.loadMoreSources()
  expect([page.view().sources.length, page.view().hasMoreSources]).toEqual([50, false])
})

it('leads whoever has paid to their order by itself', async () => {
  const page = await openPurchase()
  expect(page.view()).toMatchObject({ selectedVersionId: VERSION, canPay: true, errorMessage: '', loading: false })
  await page.buy()
  const orderId = (await phone.readBooks()).productions[0]?.orderId ?? ''
  // The list has exactly one page in it, so the receipt opened by itself and once.
  expect([opened, await countPaid()]).toEqual([[`/pages/me/pro-production-success?orderId=${orderId}`], 1])
})

// Goes through both halves: first the note of the wish is still there and the page stands on the
// order, then the order's own page has told the end and the film itself is what bars a second
// sale.
it('sells a story once, whether or not its buyer has read what became of their order', async () => {
  await (await openPurchase()).buy()
  const orderId = (await phone.readBooks()).productions[0]?.orderId ?? ''
  // The app is killed before the next page says anything. When its owner is back, that page can't say "paid" any more.
  closePageSetups()
  // Long enough that the outcome page, opened afterwards, no longer reports the payment as fresh
  // and so leaves the note in place.
  await pass(70_000)
  openPageSetup(useProductionOutcome, { orderId })
  await pass(1100)
  // Here it is still the note that leads to the order.
  expect((await openPurchase()).view()).toMatchObject({ orderId, pendingOrder: true, canPay: false })
  openPageSetup(useProductionOrder, { id: orderId })
  await pass(1100)
  const page = await openPurchase()
  const message = '这部故事的视频已接单，可以在订单中查看进度。'
  // The note is gone, so what the page knows now comes from the list of orders.
  expect([notes(), page.view()]).toMatchObject([
    [],
    { orderId, filming: true, canPay: false, errorMessage: '', message },
  ])
  // The order wasn't made on this page, so it leads to the detail page and not to the receipt.
  await page.ways.inspectOrder()
  expect(opened.at(-1)).toBe(`/pages/me/production-order-detail?id=${orderId}`)
})

it('asks the orders again before a page that was left open sells anything', async () => {
  const page = await openPurchase(undefined, { isElsewhere: true })
  // The question whether the story is free goes unanswered. The page must not take that for a yes.
  await phone.fail(lost(ORDERS, 'drop-request', 'GET'))
  await page.buy()
  expect(page.view()).toMatchObject({ errorMessage: '视频制作状态暂不可用，请重试。', canRetry: true })
  // Meanwhile the story was ordered on another phone.
  const other = await openPurchase()
  await other.buy()
  // Reading the outcome removes the note, so the open page can learn of the order from the service
  // alone.
  openPageSetup(useProductionOutcome, { orderId: (await phone.readBooks()).productions[0]?.orderId ?? '' })
  await pass(1100)
  // The view is from before the other purchase, and the press is what finds it out. One paid order
  // in the books shows that nothing was added.
  await page.buy()
  expect([page.view().filming, await readStates()]).toEqual([true, ['paid']])
})

it('asks before it sells a story that an order without a name may stand for', async () => {
  await (await openPurchase()).buy()
  openPageSetup(useProductionOutcome, { orderId: (await phone.readBooks()).productions[0]?.orderId ?? '' })
  await pass(1100)
  closePageSetups()
  // The order names no version, so it can't be matched with a story and makes the answer
  // uncertain.
  listFilm({ orderId: 'old', state: 'paid' })
  const page = await openPurchase()
  // The doubt doesn't bar the sale beforehand. It comes up as a question after the press.
  expect(page.view()).toMatchObject({ canPay: true, errorMessage: '' })
  messages.setDrawn(true)
  // The refusal has to come first: the books keep what was ordered, and a second order would hide
  // whether the refusal was heeded.
  for (const answer of ['cancelled', 'confirmed'] as const) {
    // The submission waits for the answer given further down, so it can't be awaited.
    void page.ways.submit()
    await pass(100)
    expect(messages.state.modals[0]?.title).toBe('可能已有承制订单')
    messages.state.modals[0]?.answer(answer)
    await pass(10_000)
    expect(await readStates()).toEqual(answer === 'confirmed' ? ['paid', 'paid'] : ['paid'])
  }
  messages.setDrawn(false)
})

it('forgets what was written down as soon as its buyer reads that it is paid', async () => {
  await (await openPurchase()).buy()
  // The payment alone doesn't clear the note. The receipt was merely written down as opened, so
  // nobody has read anything yet.
  expect(notes()).toHaveLength(1)
  openPageSetup(useProductionOutcome, { orderId: (await phone.readBooks()).productions[0]?.orderId ?? '' })
  await pass(1100)
  expect(notes()).toEqual([])
})

it.each<[string, Partial<Pose>, FaultOrder | undefined]>([
  ['the wallet was left without paying', { wallet: 'cancels' }, undefined],
  ['the answer to the order is lost', {}, lost(ORDERS, 'drop-answer')],
  ['the order is lost', {}, lost(ORDERS, 'drop-request')],
  ['the checkout is lost', {}, lost(`${ORDERS}/*/checkout`, 'drop-request')],
  ['the answer to the checkout is lost', {}, lost(`${ORDERS}/*/checkout`, 'drop-answer')],
  ['the wallet never answers', { walletAnswer: 'never' }, undefined],
  ['the check of the payment is lost', {}, lost(`${ORDERS}/*/reconcile`, 'drop-request')],
])('never makes a second order when %s, also after a restart', async (_name, pose, fault) => {
  // The pose stays for the whole test, also after the restart, whereas the faults strike once.
  Object.assign(phone.pose, pose)
  if (fault) await phone.fail(fault)
  await (await openPurchase()).buy()
  closePageSetups()
  // Where the first attempt already led to a page there is nothing to repeat. In the other cases
  // the buyer starts the app again, presses once more and then looks for the order.
  if (opened.length === 0) {
    const page = await openPurchase()
    await page.buy()
    await page.ways.inspectOrder()
  }
  // Some cases end unpaid, so no payment is fine, but two would mean that the buyer was charged
  // twice.
  expect([(await readStates()).length, (await countPaid()) <= 1]).toEqual([1, true])
  expect(opened.at(-1)).toMatch(/production-order-detail\?id=|pro-production-success\?orderId=/)
})

it('pays the same order again on the same page', async () => {
  phone.pose.wallet = 'cancels'
  const page = await openPurchase()
  await page.buy()
  // The page can't tell a wallet that was left from one that hasn't answered, so it speaks of an
  // open result. The choice is locked, as the next press pays the order that exists.
  expect(page.view()).toMatchObject({
    errorMessage: '支付结果暂未确认，请查询订单状态。',
    canPay: true,
    selectionLocked: true,
  })
  phone.pose.wallet = 'pays'
  await page.buy()
  // A single entry shows that the second press paid the first order.
  expect([await readStates(), opened.at(-1)]).toEqual([['paid'], expect.stringContaining('pro-production-success')])
})

it("opens a paid order's receipt with the next press when it didn't open, and sells nothing meanwhile", async () => {
  const page = await openPurchase()
  // Holds for one call and goes past the recording mock, so the failed opening leaves no entry in
  // the list of pages.
  vi.spyOn(pageNavigator, 'run').mockResolvedValueOnce({ ok: false, reason: 'failed' })
  await page.buy()
  expect([opened, page.view()]).toMatchObject([
    [],
    { message: '承制订单已支付。', pendingOrder: true, filming: true, canPay: false },
  ])
  // The held order is marked as paid, so the press goes to its receipt.
  await page.ways.inspectOrder()
  // One checkout in the traffic proves that opening the receipt later didn't pay again.
  const checkouts = phone.sent.filter(({ path }) => path.endsWith('/checkout'))
  expect([opened, checkouts.length]).toEqual([[expect.stringContaining('pro-production-success')], 1])
})

it('sells anew once the order that it holds was cancelled on another page', async () => {
  phone.pose.wallet = 'cancels'
  const page = await openPurchase()
  await page.buy()
  page.hide()
  const orderId = (await phone.readBooks()).productions[0]?.orderId ?? ''
  // Sent straight to the service, so the page under test learns nothing of it until it is shown
  // again.
  await phone.call(`${ORDERS}/${orderId}/cancel`, { reason: 'buyer_cancelled', expectedState: 'awaiting_payment' })
  // Reading the end removes the note. What is left to forget is the order that the hidden page
  // still holds.
  openPageSetup(useProductionOutcome, { orderId })
  await pass(1100)
  page.show()
  await pass(1000)
  expect(page.view()).toMatchObject({ orderId: '', selectionLocked: false, canPay: true })
  phone.pose.wallet = 'pays'
  await page.buy()
  // The cancelled order stays in the books and the new one joins it, in the order of their making.
  expect(await readStates()).toEqual(['cancelled', 'paid'])
})

// Unlike in the test before, no page has told the end, so the note is still there and the purchase
// page has to tell it.
it('tells that the last order was cancelled, and sells what is chosen now', async () => {
  phone.pose.wallet = 'cancels'
  await (await openPurchase()).buy()
  closePageSetups()
  const orderId = (await phone.readBooks()).productions[0]?.orderId ?? ''
  await phone.call(`${ORDERS}/${orderId}/cancel`, { reason: 'buyer_cancelled', expectedState: 'awaiting_payment' })
  const page = await openPurchase()
  expect(page.view()).toMatchObject({ message: '上次的承制订单已取消。', errorMessage: '', canPay: true })
})

it('sells no story that is filmed already, although an earlier order for it still waits', async () => {
  phone.pose.wallet = 'cancels'
  await (await openPurchase()).buy()
  closePageSetups()
  // The film in the list outranks the note of the waiting order, hence the id that the page must
  // show.
  listFilm({ orderId: 'film', state: 'delivered', sourceVersionId: VERSION })
  expect((await openPurchase()).view()).toMatchObject({ orderId: 'film', filming: true, canPay: false })
})

it('stands on an order that waits already, and sells nothing beside it', async () => {
  phone.pose.wallet = 'cancels'
  await (await openPurchase()).buy()
  closePageSetups()
  // Without the note the phone knows nothing of the order, and just the service can say that one
  // waits.
  storage.remove(notes()[0] ?? '')
  const page = await openPurchase()
  expect(page.view()).toMatchObject({
    pendingOrder: true,
    canPay: false,
    errorMessage: '这部故事已有待处理的承制订单，请继续处理原订单。',
  })
})

it('sends the same wish again when no order has come of it', async () => {
  // The request never arrives, so looking for the order finds nothing and the wish is kept for the
  // next press.
  await phone.fail(lost(ORDERS, 'drop-request'))
  const page = await openPurchase()
  await page.buy()
  expect(page.view()).toMatchObject({ message: '尚未查到原单，可核对报价后重试。', canPay: true })
  await page.buy()
  // Takes the key out of the requests that create an order and skips the rest. Two requests with
  // one distinct key mean that the same wish was sent twice.
  const keys = phone.sent.flatMap(({ path, body }) => (path === ORDERS && body.idempotencyKey) || [])
  expect([keys.length, new Set(keys).size, await readStates()]).toEqual([2, 1, ['paid']])
})

it.each([
  ['the price', { pricingRevision: 2 }, '报价已更新，请核对后再下单。'],
  ['the funds', { funding: 'sandbox' }, '支付环境已更新，请确认最新报价后再试。'],
])('lets its buyer look again when %s changed before the press', async (_name, change, text) => {
  const page = await openPurchase()
  await phone.call('/dev/finance', change)
  await page.buy()
  // A new price is told as a message, changed funds as a warning, so the text may be in either
  // place.
  expect([page.view().message, page.view().errorMessage]).toContain(text)
  // The first press ordered nothing. The second one, after the buyer could see the new quote, is
  // what buys.
  expect([await readStates(), page.view().canPay]).toEqual([[], true])
  await page.buy()
  expect(await readStates()).toEqual(['paid'])
})

it('cancels an order whose friends have taken their money back, and prices it anew', async () => {
  // The order itself is made and then refused at the checkout, which leaves it halted with an
  // expired quote.
  await phone.fail({
    path: `${ORDERS}/*/checkout`,
    does: 'refuse',
    status: 409,
    code: 'support_quote_expired',
    times: 1,
  })
  const page = await openPurchase()
  await page.buy()
  expect(page.view()).toMatchObject({
    errorMessage: '本单使用的赞助已到期，请重新报价。',
    quoteExpired: true,
    canPay: false,
  })
  messages.setDrawn(true)
  const renewing = page.ways.renewQuote()
  // Nothing is waited for before the question is asked, so it is there without time passing.
  const [question] = messages.state.modals
  question?.answer('confirmed')
  await renewing
  messages.setDrawn(false)
  // The new price is an offer and not yet an order, so the books hold just the cancelled one.
  expect([question?.title, await readStates()]).toEqual(['取消承制订单', ['cancelled']])
  expect(page.view()).toMatchObject({ errorMessage: '', quoteExpired: false, canPay: true, orderId: '' })
})

it('orders again once the earlier order is known to be cancelled', async () => {
  phone.pose.wallet = 'cancels'
  await (await openPurchase()).buy()
  closePageSetups()
  const reorderFrom = (await phone.readBooks()).productions[0]?.orderId ?? ''
  const cancel = { reason: 'buyer_cancelled', expectedState: 'awaiting_payment' }
  await phone.call(`${ORDERS}/${reorderFrom}/cancel`, cancel)
  // Fails the first look at the old order. Until its end is known, the page may not sell the story
  // again.
  await phone.fail(lost(`${ORDERS}/${reorderFrom}`, 'drop-request', 'GET'))

  const page = await openPurchase({ sourceVersionId: VERSION, reorderFrom })
  expect(page.view()).toMatchObject({ errorMessage: '暂时无法核对原订单，请重试查询。', canPay: false, canRetry: true })
  // The fault is used up, so this look succeeds. Knowing the cancellation also clears the old
  // note.
  await page.ways.retry()
  expect([page.view().errorMessage, page.view().canPay, notes()]).toEqual(['', true, []])
})

it('lets its buyer choose when the story that was asked for is gone', async () => {
  // Falling back on another story in silence could sell the wrong film, so the page shows the
  // choice and waits.
  const page = await openPurchase({ sourceVersionId: 'gone' })
  expect(page.view()).toMatchObject({ selectedVersionId: '', showSourcePicker: true, canPay: false })
  await page.ways.selectSource(VERSION)
  expect(page.view()).toMatchObject({ selectedVersionId: VERSION, canPay: true })
})

it('chooses by itself where there is only one story', async () => {
  // No version was asked for here, unlike above, so taking the single story contradicts nobody.
  expect((await openPurchase({})).view()).toMatchObject({ selectedVersionId: VERSION, showSourcePicker: false })
})

it('shows an earlier order while nobody knows which funds are in use', async () => {
  phone.pose.wallet = 'cancels'
  await (await openPurchase()).buy()
  closePageSetups()
  // Without known funds it isn't clear which list of notes applies, so orders are shown for
  // reading and nothing is sold.
  await phone.call('/dev/finance', { funding: 'none' })
  const page = await openPurchase()
  expect(page.view()).toMatchObject({ errorMessage: '支付环境暂不可用，可以查看原订单。', canPay: false })
  const orderId = page.view().readOnlyOrders[0]?.orderId ?? ''
  await page.ways.inspectReadOnlyOrder(orderId)
  // The extra parameter tells the order page that it was opened just for viewing.
  expect(opened.at(-1)).toBe(`/pages/me/production-order-detail?id=${orderId}&viewOnly=1`)
})

it.each([
  ['wxpay', { selectedPaymentMethod: 'wechat', errorMessage: '', canPay: true }],
  ['alipay', { selectedPaymentMethod: 'alipay', errorMessage: '', canPay: true }],
  ['none', { errorMessage: '请确认手机已安装支付宝或微信，再回来支付。', canPay: false, selectionLocked: false }],
])('preselects a wallet that is on the phone, or says what to do: %s', async (wallets, view) => {
  // Set before the page opens, because the choice of a wallet is made while it loads.
  phone.pose.wallets = wallets
  expect((await openPurchase()).view()).toMatchObject(view)
})

it('keeps what was shown when its buyer comes back without a network', async () => {
  const page = await openPurchase()
  page.hide()
  // Without a limit on the times, so a repeated request doesn't slip through while the page
  // refreshes.
  await phone.fail({ path: '/api/*', does: 'drop-request' })
  page.show()
  await pass(1000)
  // No error either: the buyer asked for nothing, and what they see is still good enough to go on
  // from.
  expect(page.view()).toMatchObject({ selectedVersionId: VERSION, errorMessage: '', loading: false, canPay: true })
})

it("keeps the chosen package while its price can't be read", async () => {
  const page = await openPurchase()
  // Takes a package that isn't preselected. With the preselected one, a lost choice would look the
  // same as a kept one.
  const chosenId = page.view().quote?.packages.find(({ id }) => id !== page.view().selectedId)?.id ?? ''
  page.ways.select(chosenId)
  await phone.fail({
    path: '/api/v1/production-quotes',
    does: 'refuse',
    status: 409,
    code: 'support_funds_unconfirmed',
    times: 1,
  })
  page.hide()
  page.show()
  await pass(1000)
  // The price can't be vouched for now, so buying stops, although the choice is remembered.
  expect(page.view()).toMatchObject({ errorMessage: '正在核对亲友赞助的到账顺序，请稍后刷新。', canPay: false })
  await page.ways.retry()
  expect(page.view()).toMatchObject({ errorMessage: '', canPay: true, selectedId: chosenId })
})

it('begins anew for somebody else', async () => {
  const page = await openPurchase()
  // The stories and the quote belonged to the first buyer, and none of it may stay on screen for
  // the next one.
  await phone.signInAs('xiaoman')
  await pass(1000)
  expect(page.view()).toMatchObject({ sources: [], quote: null, selectedVersionId: '' })
})
