/*
 * Drives the whole points purchase, from the page's setup down to the order note, against a posed
 * phone and a server whose books can be read. openPurchase opens the page, and its buy presses,
 * confirms and waits. closePageSetups stands for the app being closed: the page ends, the note
 * stays. Many tests go through this twice, with lost answers, other prices, other wallets or
 * another person in between, and then compare the books, the points and the address opened last.
 * Timers are fake, so whatever waits on one goes on only when pass moves the clock.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { pause } from '@/lib/pause'
import { parseQuery } from '@/lib/query'
import { openBuyerPhone, spoilOrderNote } from '../../../../../tests/support/buyer-phone'
import { drawEnd } from '../../../../../tests/support/end-notice'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { Pose } from '../../../../../dev/posed-phone/pose'
import { refuseNotes } from '../../../../../dev/posed-phone/storage'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { clearOrderNote, readOrderNote, writeOrderNote } from '../points-order-note'
import { usePointsOutcome } from '../outcome/use-points-outcome'
import { describePointsPurchase } from './points-purchase-view'
import { usePointsPurchase } from './use-points-purchase'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => {
  // Comes before the phone is opened, so that timers begun there are fake as well.
  vi.useFakeTimers()
  phone = await openBuyerPhone()
})
afterEach(() => phone.finish())
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/**
 * The 50 milliseconds let the page load before a test reads it. With retryOrderId in the query it
 * opens on a failed order, and its confirmation is there at once.
 */
async function openPurchase(query: Record<string, string> = {}) {
  const page = openPageSetup(usePointsPurchase, query, ({ payment }) => drawEnd(payment.lastPurchase))
  await pass(50)
  // Where the press leads to no confirmation, as after a failed load, nothing is paid. pay isn't
  // awaited: it may wait on a timer that only the next pass moves, and the test would hang.
  const buy = async (): Promise<void> => {
    page.result.submit()
    await pass(50)
    if (page.result.payment.isConfirming) void page.result.pay()
    await pass(95_000)
  }
  return { ...page, ...page.result, buy }
}
/**
 * Tests rely on the earlier order standing first, as in ['cancelled', 'succeeded'].
 */
const states = async () => (await phone.readBooks()).orders.map(({ state }) => state)
/**
 * Counts captured payments only: an order whose wallet was left has a payment too.
 */
const paidOrders = async () => (await phone.readBooks()).payments.filter(({ captured }) => captured).length
const ledTo = (): string => phone.opened.at(-1) ?? ''

/**
 * It strikes once, so the request that repeats the lost one gets through.
 */
const lost = (path: string, does: 'drop-answer' | 'drop-request'): FaultOrder => ({ path, does, times: 1 })
const CREATE = '/api/v1/point-orders'
const CANCEL = '/api/v1/point-orders/*/cancel'
const CHECKOUT = '/api/v1/point-orders/*/checkout'

it('leads to the order once its wallet has answered', async () => {
  const page = await openPurchase()
  expect([page.selected.value?.amountMinor, page.offers.method]).toEqual([600, 'wechat'])
  await page.buy()
  // The buyer starts with 5000 points. 5060 is one sale of 60, and further down 5300 is one of 300
  // and 5360 is both.
  expect([await states(), await phone.readPoints()]).toEqual([['succeeded'], 5060])
  expect(ledTo()).toContain(`points-success?orderId=${readOrderNote()?.[2]}`)
})

it('says what to do on a phone without a wallet, and sells as soon as there is one', async () => {
  phone.pose.wallets = 'none'
  const page = await openPurchase()
  // Asked anew each time, since the view is a plain object that wouldn't follow the change of
  // wallets.
  const view = () => describePointsPurchase(page.offers, page.payment)
  expect(view()).toMatchObject({ errorMessage: '请确认手机已安装微信或支付宝，再回来支付。', submitDisabled: true })
  // Coming back makes the page look for wallets again. 'wechat' is preferred but isn't there, so
  // the choice falls on 'alipay'.
  page.hide()
  phone.pose.wallets = 'alipay'
  page.show()
  await pass(50)
  expect([view().errorMessage, page.offers.method, page.canPay.value]).toEqual(['', 'alipay', true])
})

it('names what was bought although the network is gone when its buyer is back from the wallet', async () => {
  // The wallet takes 5 seconds and the network goes after 1, so the order is checked out before
  // the fault and the wallet answers after it.
  phone.pose.walletSeconds = 5
  const page = await openPurchase()
  void page.pay()
  await pass(1000)
  await phone.fail({ path: '/api/v1/point-orders/*', does: 'drop-request' })
  await pass(10_000)
  const outcome = openPageSetup(usePointsOutcome, parseQuery(ledTo().split('?')[1])).result
  await pass(50)
  // These can't come from the server any more. orderAndPay handed the package to notePlacedOrder
  // as the checkout was requested, and 600 minor units read as ¥6.00.
  expect(outcome.facts.value.map(({ value }) => value)).toEqual(['¥6.00', '60 积分'])
  // What the phone remembers of an order is shown to its own buyer only.
  await phone.signInAs('xiaoman')
  await pass(50)
  expect(outcome.facts.value).toEqual([])
})

// The rows break the purchase at each point where phone and server can come to know different
// things. Before the create request the note holds the key alone, and from the checkout request on
// it holds the order's id, so the second page can go on from either.
it.each<[string, Partial<Pose>, FaultOrder | undefined]>([
  ['the answer to the order is lost', {}, lost(CREATE, 'drop-answer')],
  ['the order is lost', {}, lost(CREATE, 'drop-request')],
  ['the checkout is lost', {}, lost(CHECKOUT, 'drop-request')],
  ['the answer to the checkout is lost', {}, lost(CHECKOUT, 'drop-answer')],
  ['the wallet never answers', { walletAnswer: 'never' }, undefined],
  ['the check of the payment is lost', {}, lost('/api/v1/point-orders/*/reconcile', 'drop-request')],
])('never makes a second order when %s, also after a restart', async (_name, pose, fault) => {
  Object.assign(phone.pose, pose)
  if (fault) await phone.fail(fault)
  const first = await openPurchase()
  await first.buy()
  closePageSetups()
  const second = await openPurchase()
  const { lastPurchase } = second.payment
  // If the first purchase is already told as arrived, another press would rightly make a second
  // order, so there is none.
  if (!lastPurchase) await second.buy()
  expect([(await states()).length, (await paidOrders()) <= 1]).toEqual([1, true])
  // Rows without a notice pass by the fallback. One with a notice must name the 60 points.
  expect(lastPurchase?.text ?? '上次购买的 60 积分已到账').toBe('上次购买的 60 积分已到账')
  expect(ledTo()).toContain('points-success?orderId=')
})

// The second press sends the key from the note again with wasSent true, and the server answers
// with the order it already made. While that is unknown the choice is locked, since another
// package would be another wish.
it('goes on with the same order on the same page, and lets nobody choose anew meanwhile', async () => {
  await phone.fail(lost(CREATE, 'drop-answer'))
  const page = await openPurchase()
  await page.buy()
  expect([page.payment.isUnknown, page.isLocked.value]).toEqual([true, true])
  await page.buy()
  expect([await states(), await phone.readPoints()]).toEqual([['succeeded'], 5060])
})

it('goes on also where the phone refuses notes', async () => {
  phone.pose.refusedNotes = 'lumo.points.'
  // Kept before refuseNotes replaces it. The prototype is shared, so without putting it back later
  // tests would write no notes either.
  const write = Storage.prototype.setItem
  onTestFinished(() => void (Storage.prototype.setItem = write))
  refuseNotes(phone.pose)
  await phone.fail(lost(CREATE, 'drop-answer'))
  const page = await openPurchase()
  await page.buy()
  await page.buy()
  // A single state shows that the second press went on with the first order, though no note could
  // be written.
  expect(await states()).toEqual(['succeeded'])
})

it('sells again once the earlier order is over', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  // After these 900 seconds the unpaid order is cancelled on the server. findEarlierOrder then
  // finds its phase in OVER and begins a new wish.
  await phone.call('/dev/finance', { skipSeconds: 900 })
  closePageSetups()
  phone.pose.wallet = 'pays'
  await (await openPurchase()).buy()
  expect([await states(), await phone.readPoints()]).toEqual([['cancelled', 'succeeded'], 5060])
})

// Another package means that the open order has to be given up first. Only a received answer to
// the cancel allows a new order. In the last row the server did cancel, but the phone can't know,
// so it shows the old order and sells nothing: the points stay at 5000.
it.each<[string, { fault?: FaultOrder; isPaid?: boolean; keepsOrdersCreated?: boolean }, string[], number]>([
  ['cancels the old order first', {}, ['cancelled', 'succeeded'], 5300],
  ['also where orders stay new until they are paid', { keepsOrdersCreated: true }, ['cancelled', 'succeeded'], 5300],
  [
    'opens the old order when it can’t be cancelled',
    { fault: { path: CANCEL, does: 'refuse', status: 429 } },
    ['pending'],
    5000,
  ],
  [
    'opens the old order when nobody knows whether it was cancelled',
    { fault: lost(CANCEL, 'drop-answer') },
    ['cancelled'],
    5000,
  ],
])(
  'sells another package after a wallet was left: %s',
  async (_name, { fault, isPaid, ...books }, expected, points) => {
    await phone.call('/dev/finance', books)
    phone.pose.wallet = 'cancels'
    await (await openPurchase()).buy()
    closePageSetups()
    phone.pose.wallet = 'pays'
    const [payment] = (await phone.readBooks()).payments
    if (isPaid) await phone.call('/dev/payments', { paymentId: payment?.paymentId, isPaid })
    if (fault) await phone.fail(fault)
    const page = await openPurchase()
    // Needed because the first package, points-60, is chosen when the page loads.
    page.select('points-300')
    await page.buy()
    expect([await states(), await phone.readPoints()]).toEqual([expected, points])
    // The note names whichever order the page leads to: the new one after a sale, or else the old
    // one.
    expect(ledTo()).toContain(`points-success?orderId=${readOrderNote()?.[2]}`)
  },
)

// A lost cancel must be repeated even if the buyer returns to the first package. giveUp then takes
// the order for the same one and calls repeatCancel, not cancelPointOrder. With times undefined
// each cancel is lost, so the order stays pending and nothing is sold.
it.each([
  ['the same package', 'points-60', 1, ['cancelled', 'succeeded']],
  ['another package', 'points-300', 1, ['cancelled', 'succeeded']],
  ['nothing while every cancel is lost', 'points-60', undefined, ['pending']],
])('sells after the cancel of an order was lost: %s', async (_name, packageId, times, expected) => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const noted = readOrderNote()
  await phone.fail({ path: CANCEL, does: 'drop-request', times })
  const page = await openPurchase()
  page.select('points-300')
  await page.buy()
  // The order is still open on the server, so its note has to stay: without it the next page
  // wouldn't know what to cancel.
  expect([await states(), readOrderNote()]).toEqual([['pending'], noted])
  closePageSetups()
  phone.pose.wallet = 'pays'
  const again = await openPurchase()
  again.select(packageId)
  await again.buy()
  expect(await states()).toEqual(expected)
  expect(ledTo()).toContain(`points-success?orderId=${readOrderNote()?.[2]}`)
})

// giveUp compares the route with the wallet of the open order. 'alipay' against 'wechat' cancels
// it, while the same wallet leads back to it. The route 'sandbox' counts as the same wallet, so a
// change to test funds cancels nothing.
it.each([
  ['cancels the order for another wallet, and opens that', 'alipay', 'multi', ['cancelled', 'succeeded'], 'alipay'],
  ['shows the order for the same one', 'wechat', 'multi', ['pending'], 'wechat'],
  ['shows the order where only test funds are left', 'wechat', 'sandbox', ['pending'], 'wechat'],
] as const)('sells the same package after a wallet was left: %s', async (_name, method, funding, expected, paidBy) => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  // Set before the page opens, which reads the funding as it loads.
  await phone.call('/dev/finance', { funding })
  phone.pose.wallet = 'pays'
  const page = await openPurchase()
  page.selectMethod(method)
  await page.buy()
  const { payments } = await phone.readBooks()
  expect([await states(), payments.at(-1)]).toMatchObject([expected, { channel: paidBy }])
  expect(ledTo()).toContain(`points-success?orderId=${readOrderNote()?.[2]}`)
})

it('tells whoever was killed in the wallet what they have bought, and sells what they choose now', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const [payment] = (await phone.readBooks()).payments
  // Paid while no page is open, so only the note can lead the next page to it.
  await phone.call('/dev/payments', { paymentId: payment?.paymentId, isPaid: true })
  phone.pose.wallet = 'pays'
  const page = await openPurchase()
  expect(page.payment.lastPurchase?.text).toBe('上次购买的 60 积分已到账')
  // The notice has to stand for a while before it counts as read. That clears the note, and
  // without it the press below would be answered with the earlier purchase instead of a sale.
  await pass(1000)
  page.select('points-300')
  await page.buy()
  expect([await states(), await phone.readPoints()]).toEqual([['succeeded', 'succeeded'], 5360])
})

it('asks for no wallet before it is known what became of the last purchase', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const [payment] = (await phone.readBooks()).payments
  await phone.call('/dev/payments', { paymentId: payment?.paymentId, isPaid: true })
  phone.pose.wallet = 'pays'
  const client = getConsumerApiClient()
  // Bound before the spy is set: client.request is the spy afterwards, and would call itself
  // without end.
  const ask = client.request.bind(client)
  vi.spyOn(client, 'request').mockImplementation(async (path, ...more) => {
    // Holds back the one answer that tells the page the last purchase was paid. The press comes
    // before it.
    if (path.endsWith('/reconcile')) await pause(3000)
    return ask(path, ...more)
  })
  const page = await openPurchase()
  page.submit()
  await pass(5000)
  // Presses on if the page does ask for a wallet, so that a second payment would show in the
  // books.
  if (page.payment.isConfirming) await page.buy()
  expect([await paidOrders(), page.payment.lastPurchase?.text]).toEqual([
    1,
    '上次购买的 60 积分已到账。如仍需购买，请再次确认。',
  ])
})

// The server has settled the old order by itself, so nobody needs to ask the provider about it. A
// cancelled one is passed over in silence, since nothing was paid. The new order ends as pending
// in both rows, because its own check is refused as well.
it.each([
  ['was cancelled', false, null, ['cancelled', 'pending']],
  ['has come', true, '上次购买的 60 积分已到账', ['succeeded', 'pending']],
])('sells while the provider can’t be asked, once the last purchase %s', async (_name, isPaid, told, expected) => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const [payment] = (await phone.readBooks()).payments
  if (isPaid) await phone.call('/dev/payments', { paymentId: payment?.paymentId, isPaid })
  await phone.call('/dev/finance', { skipSeconds: 900 })
  await phone.call(CREATE)
  phone.pose.wallet = 'pays'
  await phone.fail({ path: '/api/v1/point-orders/*/reconcile', does: 'refuse', status: 503 })
  const page = await openPurchase()
  expect(page.payment.lastPurchase?.text ?? null).toBe(told)
  await pass(1000)
  await page.buy()
  expect(await states()).toEqual(expected)
})

it('leads to the last purchase while it is open and the provider can’t be asked', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  // findEndedPurchase falls back on what the server knows, which is an open order and so no end to
  // tell.
  await phone.fail({ path: '/api/v1/point-orders/*/reconcile', does: 'refuse', status: 503 })
  const noted = readOrderNote()
  // Emptied so that the address of the first purchase can't satisfy the check at the end.
  phone.opened.length = 0
  await (await openPurchase()).buy()
  expect([await states(), readOrderNote()]).toEqual([['pending'], noted])
  expect(ledTo()).toContain(`points-success?orderId=${noted?.[2]}`)
})

it('tells that the last purchase was paid back, and sells what is chosen now', async () => {
  await phone.signInAs('linwan')
  // Written after the sign-in, as each person has a note of their own. The id belongs to an order
  // that this person already has in the books.
  writeOrderNote(['an-earlier-wish', 'points-60', 'points-order-refunded'])
  const page = await openPurchase()
  // Refunded is settled and not in UNPAID, so describeEnd tells it by its label: money did move.
  expect(page.payment.lastPurchase?.text).toBe('上次购买积分的订单：已退款')
  await pass(1000)
  expect(readOrderNote()).toBeNull()
  await page.buy()
  expect(ledTo()).toContain(`points-success?orderId=${readOrderNote()?.[2]}`)
})

// The page opens while the order is still unpaid, so it has no notice to show. The press itself
// finds the payment through findEarlierOrder and ends as 'ended' before anything is created. The
// second press is a fresh consent, and buys the 300 points still chosen: 5000 + 60 + 300.
it('buys nothing with a press that finds an earlier purchase paid meanwhile', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const page = await openPurchase()
  const [payment] = (await phone.readBooks()).payments
  await phone.call('/dev/payments', { paymentId: payment?.paymentId, isPaid: true })
  await phone.call(CREATE)
  phone.pose.wallet = 'pays'
  page.select('points-300')
  await page.buy()
  const text = '上次购买的 60 积分已到账。如仍需购买，请再次确认。'
  expect([page.payment.lastPurchase?.text, await states()]).toEqual([text, ['succeeded']])
  await page.buy()
  expect(await phone.readPoints()).toBe(5360)
})

it('pays nothing at a price that its buyer has not seen', async () => {
  const page = await openPurchase()
  // The server now sells for 700 what the open page still shows for 600.
  const packages = [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 700 }]
  await phone.call('/dev/finance', { packages })
  await page.buy()
  // The choice is undone too, so a second press alone can't pay the new price: the package has to
  // be chosen again.
  expect([page.selected.value, await paidOrders()]).toEqual([undefined, 0])
  expect(page.payment.error).toContain('套餐已更新')
  page.select('points-60')
  await page.buy()
  expect([await paidOrders(), await phone.readPoints()]).toEqual([1, 5060])
})

// The lost answer leaves an order of 600 on the server and its key in the note. Sent again, the
// key brings that order back, but isPayable finds 600 against the 500 shown. It was never checked
// out, so makeOrder drops its note and starts over with a new key, and the books show one payment
// of 500.
it('asks for the price of today, whatever an order costs whose answer was lost', async () => {
  await phone.fail(lost(CREATE, 'drop-answer'))
  await (await openPurchase()).buy()
  closePageSetups()
  const packages = [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 500 }]
  await phone.call('/dev/finance', { packages })
  await (await openPurchase()).buy()
  const { payments } = await phone.readBooks()
  expect(payments).toMatchObject([{ captured: true, amountMinor: 500 }])
})

// With an unchanged offer orderAndPay checks out the failed order itself, so the books keep one
// order. At 700 it makes an order that names the failed one as replaced, and that one ends as
// cancelled.
it.each([
  ['as it was: the same order', undefined, ['succeeded']],
  ['at a new price: another one in its place', 700, ['cancelled', 'succeeded']],
])('buys a failed order again, %s', async (_name, priceCnyMinor, expected) => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  phone.pose.wallet = 'pays'
  const packages = [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor }]
  if (priceCnyMinor) await phone.call('/dev/finance', { packages })
  const [failed] = (await phone.readBooks()).orders
  const page = await openPurchase({ retryOrderId: failed?.orderId ?? '' })
  // The notice appears only where something differs from what was bought then.
  expect([page.payment.isConfirming, page.offers.retryNotice !== '']).toEqual([true, priceCnyMinor !== undefined])
  await page.buy()
  expect([await states(), await phone.readPoints()]).toEqual([expected, 5060])
})

// The replacement was made, but the phone never heard of it. The noted key makes wasSent true, and
// for that makeOrder sends the replacement's fields again even if the failed order already names
// its successor. The same request with the same key gives the same order, so there are two in all
// and not three.
it('goes on with the order in place of a failed one, though its answer was lost and the app was closed', async () => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  phone.pose.wallet = 'pays'
  await phone.call('/dev/finance', { packages: [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 700 }] })
  const [failed] = (await phone.readBooks()).orders
  const again = { retryOrderId: failed?.orderId ?? '' }
  await phone.fail(lost(CREATE, 'drop-answer'))
  await (await openPurchase(again)).buy()
  closePageSetups()
  await (await openPurchase(again)).buy()
  expect([await states(), await phone.readPoints()]).toEqual([['cancelled', 'succeeded'], 5060])
})

it('asks for another wallet when that of the failed order takes no payments any more', async () => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  phone.pose.wallet = 'pays'
  await phone.call('/dev/finance', { closedChannels: ['wechat'] })
  const [failed] = (await phone.readBooks()).orders
  const page = await openPurchase({ retryOrderId: failed?.orderId ?? '' })
  page.submit()
  await pass(50)
  // The question is open, but with no usable method canPay holds the payment back until a wallet
  // is chosen.
  expect([page.payment.isConfirming, page.canPay.value]).toEqual([true, false])
  page.selectMethod('alipay')
  // Paid directly, since the confirmation is open already. Another wallet is another offer, so the
  // failed order is replaced and not paid itself.
  void page.pay()
  await pass(95_000)
  expect([await states(), await phone.readPoints()]).toEqual([['cancelled', 'succeeded'], 5060])
})

it('buys a failed order again by its own wallet once that is back on the phone', async () => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  // The order was begun with WeChat, which is now missing from the phone.
  Object.assign(phone.pose, { wallet: 'pays', wallets: 'alipay' })
  const [failed] = (await phone.readBooks()).orders
  const page = await openPurchase({ retryOrderId: failed?.orderId ?? '' })
  const chosen = () => [page.offers.method, page.offers.retryNotice]
  expect(chosen()).toEqual([null, '原支付方式不可用，请重新选择支付方式。'])
  page.hide()
  phone.pose.wallets = 'all'
  page.show()
  await pass(50)
  // findWallets runs applyRetry again for a failed order, which restores its own wallet and clears
  // the notice. Nobody has to choose anew.
  expect(chosen()).toEqual(['wechat', ''])
})

it('shows nobody the failed order who signs in while it is checked once more', async () => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  const [failed] = (await phone.readBooks()).orders
  const page = await openPurchase({ retryOrderId: failed?.orderId ?? '' })
  const client = getConsumerApiClient()
  const ask = client.request.bind(client)
  // Each answer comes 3 seconds late. findChange reads the means first and the order after them,
  // so the sign-in at 5 seconds falls while the order is still being read.
  const calls = vi.spyOn(client, 'request').mockImplementation(async (...request) => {
    const answer = await ask(...request)
    await pause(3000)
    return answer
  })
  void page.pay()
  await pass(5000)
  // Ends the delay, so that the page of the next person loads at once.
  calls.mockRestore()
  await phone.signInAs('xiaoman')
  await pass(5000)
  // The late answer must not be written into this person's page: isSameBuyer is false by then.
  // What shows is their own look at the order, which they may not see.
  expect(page.offers.retry).toMatchObject({ order: null, refusal: '这笔订单已不可访问。' })
})

it('goes on with the order in place of a failed one when its buyer has turned away meanwhile', async () => {
  phone.pose.wallet = 'fails'
  await (await openPurchase()).buy()
  closePageSetups()
  phone.pose.wallet = 'pays'
  const packages = [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 700 }]
  await phone.call('/dev/finance', { packages })
  const [failed] = (await phone.readBooks()).orders
  const page = await openPurchase({ retryOrderId: failed?.orderId ?? '' })
  const client = getConsumerApiClient()
  const ask = client.request.bind(client)
  const calls = vi.spyOn(client, 'request').mockImplementation((path, ...more) => {
    // Hides the page at the very moment the order is sent, so isActive is false when its answer
    // comes. For a failed order makeOrder then answers 'unknown' and not 'left', and the wish can
    // go on with the replacement. The exact path leaves out the list, which has a query.
    if (path === CREATE) page.hide()
    return ask(path, ...more)
  })
  void page.pay()
  await pass(500)
  calls.mockRestore()
  page.show()
  await page.buy()
  expect([await states(), await phone.readPoints()]).toEqual([['cancelled', 'succeeded'], 5060])
})

it('sells again after the server has refused what was begun before', async () => {
  // Spends the key on another package, so the server refuses it for points-60 however often it is
  // sent. makeOrder clears the note on that refusal, and the second press begins with a new key.
  await phone.call(CREATE, { packageId: 'points-300', idempotencyKey: 'an-earlier-wish' })
  writeOrderNote(['an-earlier-wish', 'points-60', ''])
  const page = await openPurchase()
  await page.buy()
  expect(page.payment.error).not.toBe('')
  await page.buy()
  expect(await phone.readPoints()).toBe(5060)
})

it('tells a lost answer from a service that takes no payments', async () => {
  await phone.fail(lost('/api/v1/finance/provider-capability', 'drop-request'))
  const page = await openPurchase()
  // A lost answer makes the load fail. Had it been taken for an empty list of methods, the page
  // would say that payment is unavailable.
  expect(page.offers.status).toBe('failed')
  // After a failed load the press loads again and pays nothing.
  page.submit()
  await pass(50)
  expect(page.canPay.value).toBe(true)
})

it('leaves what one person has begun to them', async () => {
  await phone.fail(lost(CREATE, 'drop-answer'))
  const page = await openPurchase()
  await page.buy()
  await phone.signInAs('xiaoman')
  await pass(50)
  // For the second person there is neither an unknown order nor a note. The first finds both again
  // on signing in, and the press goes on with the one order there is.
  expect([page.payment.isUnknown, readOrderNote()]).toEqual([false, null])
  await phone.signInAs('chenmo')
  await pass(50)
  await page.buy()
  expect([await states(), await phone.readPoints()]).toEqual([['succeeded'], 5060])
})

it('asks the server what was begun before when the phone can’t tell, and sells again once that is over', async () => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  phone.pose.wallet = 'pays'
  const page = await openPurchase()
  // Spoiled after the page has opened, so it is the press that has to ask the server's list.
  spoilOrderNote()
  // Only the reading of the list is lost. Creating an order uses the same path and would work, so
  // the single pending state shows that none was tried.
  await phone.fail({ ...lost(CREATE, 'drop-request'), method: 'GET' })
  await page.buy()
  expect([page.payment.error, await states()]).toEqual(['暂时无法核对购买信息，请稍后重试。', ['pending']])
  // Now the list answers, and the press leads to the open order.
  await page.buy()
  expect([ledTo().includes('points-success?orderId='), await states()]).toEqual([true, ['pending']])
  closePageSetups()
  await phone.call('/dev/finance', { skipSeconds: 900 })
  spoilOrderNote()
  await (await openPurchase()).buy()
  expect([await states(), await phone.readPoints()]).toEqual([['cancelled', 'succeeded'], 5060])
})

// The list is asked for at the start and arrives after 8 seconds. The purchase is done after about
// 5.1 seconds and the last check comes at about 10.1, so the old list lands in between. It must
// neither replace the newer note nor bring back one that was cleared.
it.each([
  ['the order that was made', 'leaves', false],
  ['that its end was read', 'pays', true],
] as const)('remembers %s while the list that stands in for its note comes late', async (_name, wallet, isRead) => {
  writeOrderNote(['an-earlier-wish', 'points-60', ''])
  spoilOrderNote()
  const client = getConsumerApiClient()
  const ask = client.request.bind(client)
  // Once only: the first request is held back, which the check of its path shows to be the list.
  // Later ones go straight through.
  const calls = vi.spyOn(client, 'request').mockImplementationOnce(async (...request) => {
    const list = await ask(...request)
    await pause(8000)
    return list
  })
  phone.pose.wallet = wallet
  const page = await openPurchase()
  expect(calls.mock.calls[0]?.[0]).toContain(`${CREATE}?`)
  page.submit()
  await pass(50)
  void page.pay()
  await pass(5000)
  const noted = readOrderNote()
  const [order] = (await phone.readBooks()).orders
  expect([noted?.[2], order?.state]).toEqual([order?.orderId, isRead ? 'succeeded' : 'pending'])
  // Clears it as the reading of an ended purchase does.
  if (isRead) clearOrderNote(noted?.[2] ?? '')
  await pass(5000)
  expect(readOrderNote()).toEqual(isRead ? null : noted)
})

it('never takes an order for gone that the server only refuses to show', async () => {
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'never' })
  await phone.fail(lost('/api/v1/point-orders/*/reconcile', 'drop-request'))
  await (await openPurchase()).buy()
  closePageSetups()
  const noted = readOrderNote()
  // An order can be read by its own path or through reconcile, so both refuse. A 403 says nothing
  // about the order, unlike an answer with isGone. findEarlierOrder therefore ends as 'refused',
  // keeps the note and creates nothing.
  for (const path of [`${CREATE}/${noted?.[2]}`, `${CREATE}/*/reconcile`]) {
    await phone.fail({ path, does: 'refuse', status: 403 })
  }
  await (await openPurchase()).buy()
  expect([readOrderNote(), (await states()).length]).toEqual([noted, 1])
})
