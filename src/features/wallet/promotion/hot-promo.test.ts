/*
 * Runs the promotion page against a posed phone and its test server, and checks that a wish leads
 * to one order and one payment whatever goes wrong. A test sets the phone's pose or orders a
 * fault, opens the page, presses pay, and then compares what the page shows with the orders,
 * payments and keys that were really made. Time is faked, so nothing that waits on a timer moves
 * on until the clock is advanced. Closing the page setups and opening the page again stands for a
 * restart, in which only what was kept on the phone carries over.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { getPageCache } from '@/platform/page-cache'
import type { Pose } from '../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../service/fault-orders'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { drawEnd } from '../../../../tests/support/end-notice'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useHotPromoOrder } from '../orders/use-hot-promo-order'
import { writePromotionNote } from './promotion-note'
import { useHotPromo } from './use-hot-promo'

const WORK = 'drama-umbrella'
const ORDERS = '/api/v1/promotion-orders'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
/**
 * The async variant also lets promises settle between timers, which requests need to get through.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
beforeEach(async () => {
  // Comes before the phone is opened, so that timers set while opening it are on the fake clock as
  // well.
  vi.useFakeTimers()
  phone = await openBuyerPhone('linwan')
  await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
})
afterEach(() => phone.finish())

async function openHotPromo(releaseId = WORK) {
  const page = openPageSetup(useHotPromo, { releaseId }, ({ attempt }) => drawEnd(attempt.lastPurchase))
  page.followApp()
  // Gives the first readings of the page time to arrive before a test looks at it.
  await pass(50)
  const pay = async (): Promise<void> => {
    // Not awaited: a payment that waits on a timer would never settle, since the clock only moves
    // in the next line.
    void page.result.pay()
    await pass(95_000)
  }
  // The order matters: `pay` comes last and replaces the page's own, which stays within reach as
  // `result.pay`.
  return { ...page, ...page.result, pay }
}

interface KeptPromotion {
  orderId: string
  state: string
  releaseId: string
}
/** What was ordered since the test began. */
async function readOrders(): Promise<KeptPromotion[]> {
  const { promotions } = await phone.call('/dev/finance')
  return (promotions as KeptPromotion[]).filter(({ orderId }) => !orderId.startsWith('promotion-'))
}
const states = async () => (await readOrders()).map(({ state }) => state)
/**
 * One entry for each payment, false where no money was taken. Tests that allow abandoned tries
 * filter these out before they count.
 */
const payments = async () => (await phone.readPaymentsFor('promotion_order')).map(({ captured }) => captured)
/**
 * Repeats of a request are listed too. The number of different keys therefore tells how many
 * separate orders were wished for, not how often one was sent.
 */
const keys = () => phone.sent.filter(({ path, body }) => path === ORDERS && body.idempotencyKey)
const ledTo = (): string => phone.opened.at(-1) ?? ''

/**
 * Opens the order's own page for a moment and closes it again. Tests do this so that a paid order
 * counts as seen and no longer stands in the way of the next choice.
 */
async function lookAt(id = ''): Promise<void> {
  const { close } = openPageSetup(useHotPromoOrder, { id })
  await pass(1100)
  close()
}

/**
 * Strikes once, so the next press gets through. With a dropped request the server has done
 * nothing; with a dropped answer it has acted and the page doesn't know.
 */
const lost = (path: string, does: 'drop-answer' | 'drop-request'): FaultOrder => ({ path, does, times: 1 })
/**
 * Limited to POST, so that reading from the same path still works.
 */
const refusal = (path: string, status: number, code?: string): FaultOrder => ({
  path,
  method: 'POST',
  does: 'refuse',
  status,
  code,
  times: 1,
})

it('says what to do where the one wallet that is open isn’t on the phone, and sells as soon as it is', async () => {
  phone.pose.wallets = 'none'
  const { canPay, errorMessage, hide, show } = await openHotPromo()
  expect([canPay.value, errorMessage.value]).toEqual([false, '请确认手机已安装支付宝，再回来支付。'])
  hide()
  // Changed while the page is hidden, so it's the return to the page that has to notice the
  // wallet.
  phone.pose.wallets = 'alipay'
  show()
  await pass(50)
  expect([canPay.value, errorMessage.value]).toEqual([true, ''])
})

it('says why nothing can be paid where the phone lacks the test funds of its wallet', async () => {
  phone.pose.system = 'harmony'
  const { canPay, errorMessage } = await openHotPromo()
  expect([canPay.value, errorMessage.value]).toEqual([false, '鸿蒙暂不支持支付宝沙箱支付，请使用生产测试环境。'])
})

it('promotes the work that it was opened for, and leads to the order', async () => {
  const page = await openHotPromo()
  expect([page.offers.releaseId, page.offers.packageId, page.offers.method]).toEqual([WORK, 'promotion-300', 'alipay'])
  expect([page.canPay.value, page.errorMessage.value, page.message.value]).toEqual([true, '', ''])
  expect(page.paymentNote.value).toBe('当前为沙箱测试，不会扣真实资金。')
  await page.pay()
  expect([await states(), await payments()]).toEqual([['paid'], [true]])
  expect(ledTo()).toContain(`hot-promo-order-detail?id=${page.attempt.orderId}`)
  expect(page.isLocked.value).toBe(false)
})

/**
 * Each row is a name, a pose and a fault. The first press meets the trouble and the second has to
 * make good, so a row belongs here only if one paid order can still come of it.
 */
const TROUBLES: [string, Partial<Pose>, FaultOrder | undefined][] = [
  ['the order is lost', {}, lost(ORDERS, 'drop-request')],
  ['the answer to the order is lost', {}, lost(ORDERS, 'drop-answer')],
  ['the checkout is lost', {}, lost(`${ORDERS}/*/checkout`, 'drop-request')],
  ['the answer to the checkout is lost', {}, lost(`${ORDERS}/*/checkout`, 'drop-answer')],
  ['the check of the payment is lost', {}, lost(`${ORDERS}/*/reconcile`, 'drop-request')],
  ['the answer to the check is lost', {}, lost(`${ORDERS}/*/reconcile`, 'drop-answer')],
  ['the order is refused for now', {}, refusal(ORDERS, 429)],
  ['the checkout is refused for now', {}, refusal(`${ORDERS}/*/checkout`, 429)],
  ['it is unknown who takes payments', {}, lost('/api/v1/finance/*', 'drop-request')],
  ['the wallet never answers', { walletAnswer: 'never' }, undefined],
  ['the wallet answers before its buyer is back', { walletAnswer: 'before' }, undefined],
  ['the wallet is left', { wallet: 'leaves' }, undefined],
]
describe.each([
  ['on the same page', false],
  ['after a restart', true],
])('pressed again %s', (_where, isRestarted) => {
  it.each(TROUBLES)('makes one order and takes one payment when %s', async (_name, pose, fault) => {
    // Set before the page opens, because one of the faults hits what the page reads at the start.
    Object.assign(phone.pose, pose)
    if (fault) await phone.fail(fault)
    const first = await openHotPromo()
    await first.pay()
    if (isRestarted) closePageSetups()
    // Only `wallet` is put right. A `walletAnswer` of 'never' or 'before' holds for the second
    // press too, so the payment must be found without a timely answer.
    phone.pose.wallet = 'pays'
    const second = isRestarted ? await openHotPromo() : first
    // The first try may turn out to have been paid after all. Another press would then buy a
    // second time, so it's left out.
    if (!second.attempt.lastPurchase) await second.pay()
    expect([await states(), (await payments()).filter(Boolean)]).toEqual([['paid'], [true]])
    expect(ledTo()).toContain(`hot-promo-order-detail?id=${(await readOrders())[0]?.orderId}`)
    // What was refused at its first try is over.
    const isOver = fault?.does === 'refuse' && fault.path === ORDERS
    // A refused order gives up its key, so the second press sends another: two keys. A refused
    // checkout leaves its order standing, and a lost request or answer keeps the key: one.
    expect(new Set(keys().map(({ body }) => body.idempotencyKey)).size).toBe(isOver ? 2 : 1)
  })
})

it('tells that the last order was paid, and sells what is chosen now', async () => {
  await (await openHotPromo()).pay()
  closePageSetups()
  const page = await openHotPromo()
  expect([page.attempt.lastPurchase?.text, page.canPay.value]).toEqual(['上次的助推订单已支付。', true])
  await pass(1000)
  await page.pay()
  expect([await states(), (await payments()).filter(Boolean).length]).toEqual([['paid', 'paid'], 2])
  // The note holds a single order, and the second purchase has overwritten the first. Looking at
  // the second is therefore enough for the next page to have nothing to tell.
  await lookAt((await readOrders())[1]?.orderId)
  closePageSetups()
  expect((await openHotPromo()).attempt.lastPurchase).toBeNull()
})

// The order starts in a state in which it isn't paid, and its wallet is cancelled. One 'paid' at
// the end, with no second entry, shows that the same order was taken up again.
it.each(['submitted', 'provider_unavailable'])('pays for an order that was "%s" at first', async (unpaidPromotions) => {
  await phone.call('/dev/finance', { unpaidPromotions })
  phone.pose.wallet = 'cancels'
  const page = await openHotPromo()
  await page.pay()
  expect([await states(), page.canPay.value]).toEqual([[unpaidPromotions], true])
  await phone.call('/dev/finance', { unpaidPromotions: 'reserved' })
  phone.pose.wallet = 'pays'
  await page.pay()
  expect([await states(), (await payments()).filter(Boolean)]).toEqual([['paid'], [true]])
})

it('buys nothing with a press that finds the last order paid meanwhile', async () => {
  phone.pose.wallet = 'leaves'
  await (await openHotPromo()).pay()
  closePageSetups()
  const page = await openHotPromo()
  page.select('promotion-1000')
  const [open] = await phone.readPaymentsFor('promotion_order')
  // Paid behind the back of the page, which has already opened and found nothing paid. The press
  // has to ask again, and findOrder then ends it as 'paid-earlier' before a new order is made.
  await phone.call('/dev/payments', { paymentId: open?.paymentId, isPaid: true })
  phone.pose.wallet = 'pays'
  await page.pay()
  expect([page.attempt.lastPurchase?.text, await states()]).toEqual([
    '上次的助推订单已支付。如仍需购买，请再次确认。',
    ['paid'],
  ])
  // The buyer has now read of the earlier payment, so this press counts as a new wish and makes
  // the second order.
  await page.pay()
  expect(await states()).toEqual(['paid', 'paid'])
})

it('never takes a paid order for gone because the server can’t ask its wallet', async () => {
  await (await openHotPromo()).pay()
  closePageSetups()
  // Spread first, so that `times: undefined` replaces the single use that refusal sets.
  await phone.fail({ ...refusal(`${ORDERS}/*/reconcile`, 404, 'unheard_of'), times: undefined })
  expect((await openHotPromo()).attempt.lastPurchase?.text).toBe('上次的助推订单已支付。')
})

it('puts the receipt in the place of the sale', async () => {
  const page = await openHotPromo()
  await page.pay()
  expect(ledTo()).toMatch(/^redirect .*hot-promo-order-detail/)
})

it('makes a new order in place of one that was cancelled', async () => {
  // The three parts are key, offer and order id. The offer is the one the page will choose, so
  // only the order's state can make room for a new key. Its id begins with 'promotion-', which
  // readOrders leaves out, so the list below holds the new order alone.
  writePromotionNote(['promotion-cancelled', `${WORK}:promotion-300`, 'promotion-cancelled'])
  await (await openHotPromo()).pay()
  expect(await states()).toEqual(['paid'])
})

it('lets its buyer choose anew after a plain refusal, but not while an order may be there', async () => {
  const page = await openHotPromo()
  await phone.fail(refusal(ORDERS, 422, 'promotion_release_invalid'))
  await page.pay()
  expect([page.errorMessage.value, page.isLocked.value]).toEqual(['助推订单创建失败，未展示曝光成功。', false])
  page.select('promotion-1000')
  expect([page.offers.packageId, page.errorMessage.value]).toEqual(['promotion-1000', ''])
  // This time the order may have been made. The choice stays locked on 'promotion-1000' until
  // another press has settled it, because another package would mean another key and a second
  // order.
  await phone.fail(lost(ORDERS, 'drop-answer'))
  await page.pay()
  page.select('promotion-300')
  expect([page.offers.packageId, page.isLocked.value]).toEqual(['promotion-1000', true])
  await page.pay()
  await lookAt((await readOrders())[0]?.orderId)
  page.select('promotion-300')
  await page.pay()
  const paid = (await readOrders()).map(({ orderId }) => orderId)
  expect([new Set(paid).size, await states()]).toEqual([2, ['paid', 'paid']])
})

// The last column counts the keys. A refused order is wished for anew, which makes two; after a
// refused payment the order is still there and is paid under its first key.
it.each([
  ['an order', ORDERS, 2],
  ['a payment', `${ORDERS}/*/checkout`, 1],
])('asks anew after %s was refused for an unheard-of reason, and locks nothing', async (_name, path, wishes) => {
  await phone.fail(refusal(path, 409, 'unheard_of'))
  const page = await openHotPromo()
  await page.pay()
  expect([page.errorMessage.value, page.isLocked.value]).toEqual([expect.stringMatching(/./), false])
  await page.pay()
  expect([await states(), new Set(keys().map(({ body }) => body.idempotencyKey)).size]).toEqual([['paid'], wishes])
})

// With 422 the key is dropped and the third press sends a new one; with 403 it's kept and sent
// again. An unpaid order may be left over from the lost answer, so it's the payments that are
// counted here, not the states.
it.each([
  [422, 2],
  [403, 1],
])('pays once where a lost order is refused with %i when it comes again', async (status, wishes) => {
  const page = await openHotPromo()
  await phone.fail(lost(ORDERS, 'drop-answer'))
  await page.pay()
  await phone.fail(refusal(ORDERS, status, 'unheard_of'))
  await page.pay()
  expect([page.isLocked.value, page.canPay.value]).toEqual([false, true])
  await page.pay()
  expect(new Set(keys().map(({ body }) => body.idempotencyKey)).size).toBe(wishes)
  expect((await payments()).filter(Boolean)).toEqual([true])
})

it('goes on with the order that was there before a refused one', async () => {
  phone.pose.wallet = 'leaves'
  const page = await openHotPromo()
  await page.pay()
  closePageSetups()
  const next = await openHotPromo()
  next.select('promotion-1000')
  // makeOrder has by now written the note for 'promotion-1000' over that of the open order. The
  // refusal has to bring the earlier note back, or choosing 'promotion-300' again would make a
  // second order.
  await phone.fail(refusal(ORDERS, 422))
  await next.pay()
  next.select('promotion-300')
  phone.pose.wallet = 'pays'
  await next.pay()
  expect([await states(), (await payments()).filter(Boolean)]).toEqual([['paid'], [true]])
})

it('finds a work that has gone online since the list was kept', async () => {
  await openHotPromo()
  closePageSetups()
  const cache = getPageCache()
  // Taken before the spy is in place. Read through the cache afterwards, it would be the mock
  // calling itself.
  const read = cache.read.bind(cache)
  // Hands out the kept list without the work, as if it had been stored before the work was
  // published. The page can only find it by asking the server.
  const older = vi.spyOn(cache, 'read').mockImplementation(async (...where) => {
    const kept = await read(...where)
    const works = kept?.data as { publishedReleaseId: string | null }[] | undefined
    return kept && works ? { ...kept, data: works.filter((work) => work.publishedReleaseId !== WORK) } : null
  })
  // Runs even if the test fails, so the spy doesn't reach later tests.
  onTestFinished(() => older.mockRestore())
  expect((await openHotPromo()).offers.releaseId).toBe(WORK)
})

it('leaves the way to an order in its place while that is paid once more', async () => {
  phone.pose.wallet = 'leaves'
  const page = await openHotPromo()
  await page.pay()
  expect(page.isUnclear.value).toBe(true)
  // The page's own `pay`, with no time passing: the check below sees the page right after the
  // press, while the payment is still under way.
  void page.result.pay()
  expect([page.attempt.isPaying, page.isUnclear.value]).toEqual([true, true])
})

it.each([
  ['real money', 'multi', '当前暂未开放真实上热门支付。'],
  ['no payments at all', 'none', '当前暂时无法支付，请稍后再试。'],
])('sells nothing for %s', async (_name, funding, message) => {
  await phone.call('/dev/finance', { funding })
  const page = await openHotPromo()
  expect([page.canPay.value, page.errorMessage.value]).toEqual([false, message])
})

it('pays with what its buyer was told, and at the price that they saw', async () => {
  const page = await openHotPromo()
  // The page was opened under test funds and has told its buyer so. Taking real money on that
  // press would break what they were told.
  await phone.call('/dev/finance', { funding: 'multi' })
  await page.pay()
  expect(page.errorMessage.value).toBe('支付环境已更新，请确认最新提示后再试。')
  await phone.call('/dev/finance', { funding: 'sandbox' })
  await page.pay()
  await phone.fail(refusal(`${ORDERS}/*/checkout`, 409, 'payment_amount_mismatch'))
  await page.pay()
  expect([page.errorMessage.value, page.canPay.value, page.isLocked.value]).toEqual([
    '价格已更新，请刷新页面核对后再支付。',
    false,
    true,
  ])
  // After a change of price the page can't pay until it has been loaded again, so that the buyer
  // sees the new price first.
  page.load()
  await pass(50)
  await page.pay()
  expect((await states()).filter((state) => state === 'paid')).toHaveLength(1)
})

it('shows and pays nothing of one person to another', async () => {
  phone.pose.wallet = 'leaves'
  const page = await openHotPromo()
  await page.pay()
  expect(page.attempt.orderId).not.toBe('')
  await phone.signInAs('heqingshan')
  await pass(50)
  expect([page.attempt.orderId, page.offers.releaseId, page.errorMessage.value]).toEqual(['', '', ''])
  expect(page.offers.works.some(({ releaseId }) => releaseId === WORK)).toBe(false)
  await phone.signInAs('linwan')
  await pass(50)
  // The change of person emptied the choice, so it has to be made again. The order left open
  // before is then paid: one order and one payment, with no filter on either.
  page.selectRelease(WORK)
  phone.pose.wallet = 'pays'
  await page.pay()
  expect([await states(), await payments()]).toEqual([['paid'], [true]])
})

it('tells nobody of an order that somebody else has begun to pay', async () => {
  phone.pose.walletAnswer = 'never'
  const page = await openHotPromo()
  // Not awaited, so that the change of person falls in the middle of the payment.
  void page.pay()
  await pass(10)
  await phone.signInAs('heqingshan')
  await pass(95_000)
  // No receipt was opened, and the new person sees neither a running payment nor an error.
  expect([ledTo(), page.attempt.isPaying, page.errorMessage.value]).toEqual(['', false, ''])
})

it('never tells somebody to publish a video first because their list could not be read', async () => {
  // An unread list and an empty one look alike to the page unless it keeps the failure apart, and
  // only the first can be cured by loading again.
  await phone.fail({ path: '/api/v1/dramas', does: 'refuse', status: 503, times: 1 })
  const page = await openHotPromo()
  expect([page.errorMessage.value, page.canRetry.value]).toEqual(['作品列表暂不可用', true])
  page.load()
  await pass(50)
  expect([page.errorMessage.value, page.offers.releaseId]).toEqual(['', WORK])
})

it('goes on once it is known who takes payments', async () => {
  await phone.fail({ path: '/api/v1/finance/*', does: 'drop-request', times: 1 })
  const page = await openHotPromo()
  expect([page.canPay.value, page.canRetry.value, page.offers.packageId]).toEqual([false, true, 'promotion-300'])
  // Chosen while nothing can be paid yet. Loading again must keep this choice and not fall back to
  // 'promotion-300'.
  page.select('promotion-1000')
  page.load()
  await pass(50)
  expect([page.canPay.value, page.canRetry.value, page.offers.packageId]).toEqual([true, false, 'promotion-1000'])
})

it('reads again what it could not read, and takes nothing of an address that means something else', async () => {
  await phone.fail({ path: '/api/v1/promotion-packages', does: 'drop-request', times: 1 })
  // Decoded, %2D is a hyphen and this would be the id of a real work. The id is taken as it
  // stands, matches nothing, and leaves the choice empty.
  const page = await openHotPromo('drama%2Dumbrella')
  expect([page.errorMessage.value, page.canRetry.value]).toEqual(['当前暂时无法支付，请稍后再试。', true])
  // Coming back to the page reads again by itself, without a call to `load`.
  page.hide()
  page.show()
  await pass(50)
  expect([page.offers.packages.length, page.offers.releaseId]).toEqual([3, ''])
  expect(page.message.value).toBe('请选择一部已发布的视频。')
})
