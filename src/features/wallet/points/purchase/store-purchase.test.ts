/*
 * Drives the store purchase page on a posed phone with a fake clock, and checks what buyers read,
 * where they are led and how many points they hold. Each test sets the pose of the store or a
 * fault, presses, lets time pass and compares. Accounts start at 5000 points and the usual package
 * grants 60, so 5060 means one credited purchase and 5120 two. The phone, its localStorage and the
 * messages are set up and cleared around each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { drawEnd } from '../../../../../tests/support/end-notice'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { Pose } from '../../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { settlePendingApplePurchases } from '../../app-store/settle-at-start'
import { subscribePointsArrived } from '../../points-arrived'
import { describeStorePurchase } from './store-view'
import { useStorePurchase } from './use-store-purchase'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const NOTE = 'Apple 沙盒测试，不会扣真实资金。'
const EARLIER = '上次购买的 60 积分已到账'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => {
  // The fake clock comes before the phone is opened, so that timers started by it are under the
  // test's control.
  vi.useFakeTimers()
  messages.setDrawn(true)
  phone = await openBuyerPhone()
  Object.assign(phone.pose, { system: 'ios', store: 'buys' })
})
afterEach(async () => {
  closePageSetups()
  // Work that outlives the closed pages gets five seconds to finish while the phone can still
  // answer. Otherwise it could reach into the next test.
  await pass(5000)
  messages.hideToast()
  messages.setDrawn(false)
  phone.close()
  localStorage.clear()
  vi.useRealTimers()
})
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/**
 * Opens the page and waits 50 ms for its offers to load. What it returns can be pressed at once.
 */
async function openPurchase(query: Record<string, string> = {}) {
  const page = openPageSetup(useStorePurchase, query, ({ lastPurchase }) => drawEnd(lastPurchase.value))
  await pass(50)
  const press = async (): Promise<void> => {
    page.result.submit()
    await pass(50)
  }
  // Reads the offers anew at each call, so it gives the present label and note and not those from
  // the opening.
  const says = () => {
    const { ctaLabel, paymentNote } = describeStorePurchase(page.result.offers)
    return [ctaLabel, paymentNote]
  }
  return { ...page, ...page.result, press, says }
}
const toastText = (): string => messages.state.toast?.text ?? ''
const ledToOrder = (): boolean => phone.opened.some((url) => url.includes('points-success?orderId='))
/**
 * Strikes a single call. 'drop-request' loses it on the way to the server, 'drop-answer' on the
 * way back, when the server has already done its work.
 */
const lost = (path: string, does: 'drop-answer' | 'drop-request'): FaultOrder => ({ path, does, times: 1 })
const VERIFY = '/api/v1/apple-iap/transactions/verify'

it('sells at the price of the store, and leads to the order', async () => {
  const page = await openPurchase({ continuationId: 'a-story' })
  expect([page.selected.value?.priceLabel, page.says()]).toEqual(['¥6.00', ['通过 App Store 购买', NOTE]])
  await page.press()
  expect(phone.opened.at(-1)).toMatch(/points-success\?orderId=.+&continuationId=a-story/)
  expect(await phone.readPoints()).toBe(5060)
})

it('sells again at once to whoever looks back into the app and then cancels', async () => {
  Object.assign(phone.pose, { store: 'cancels', walletLooks: 1, walletSeconds: 20 })
  const page = await openPurchase()
  await page.press()
  await pass(14_500)
  // About 14.5 seconds after the press the cancellation isn't known yet, so the page stays locked.
  // Another 20 seconds bring it past the 20 of the pose.
  expect([page.says()[0], page.isLocked.value]).toEqual(['查询购买结果', true])
  await pass(20_000)
  expect([page.says()[0], page.isLocked.value]).toEqual(['通过 App Store 购买', false])
})

it.each<[string, Partial<Pose>, FaultOrder | undefined, string[]]>([
  ['the server was lost', {}, lost(VERIFY, 'drop-request'), ['查询积分到账', '购买结果暂未核验，请查询积分到账状态。']],
  ['its answer was lost', {}, lost(VERIFY, 'drop-answer'), ['查询积分到账', '购买结果暂未核验，请查询积分到账状态。']],
  [
    'somebody has yet to approve',
    { store: 'waits' },
    undefined,
    ['查询购买结果', '交易仍待 Apple 确认，请稍后查看结果。'],
  ],
])('sells nothing else while %s, and goes on by itself', async (_name, pose, fault, expected) => {
  Object.assign(phone.pose, pose)
  if (fault) await phone.fail(fault)
  const page = await openPurchase()
  await page.press()
  // Choosing another package must have no effect while a purchase is open: the selection still
  // shows 60 points, not 300.
  page.select('tavlo.points.300')
  expect([page.says(), page.selected.value?.points, ledToOrder()]).toEqual([expected, 60, false])
  // Nobody presses here. The page has to ask again by itself within these 15 seconds.
  await pass(15_000)
  expect([ledToOrder(), await phone.readPoints()]).toEqual([true, 5060])
})

it.each<[string, Partial<Pose>, FaultOrder | undefined]>([
  ['the server was lost', {}, lost(VERIFY, 'drop-request')],
  ['somebody has approved it meanwhile', { store: 'waits' }, undefined],
])('tells after a restart what was bought when %s, and sells again', async (_name, pose, fault) => {
  const arrived = vi.fn()
  const stop = subscribePointsArrived(arrived)
  Object.assign(phone.pose, pose)
  if (fault) await phone.fail(fault)
  await (await openPurchase()).press()
  await pass(100)
  // With the page closed before time moves on, the credit can't come from its own repeated asking
  // but has to come from the settling at the start.
  closePageSetups()
  phone.pose.store = 'buys'
  await pass(20_000)
  await settlePendingApplePurchases()
  // One call of the listener goes with one credit, so settling neither announces nor books the
  // purchase twice.
  expect([arrived.mock.calls.length, await phone.readPoints()]).toEqual([1, 5060])
  stop()
  const page = await openPurchase()
  expect([page.lastPurchase.value?.text, page.says()[0]]).toEqual([EARLIER, '通过 App Store 购买'])
  await pass(1000)
  await page.press()
  // The second purchase adds to the recovered one: 5000 + 60 + 60.
  expect(await phone.readPoints()).toBe(5120)
})

it('leads to the order at the next show when the purchase ended behind a hidden page', async () => {
  const page = await openPurchase()
  // The store covers the app, and the buyer turns to another one.
  document.addEventListener('visibilitychange', page.hide, { once: true })
  await page.press()
  // The points are there although nobody was led to the order: crediting doesn't wait for the page
  // to be seen, while leading does.
  expect([ledToOrder(), await phone.readPoints()]).toEqual([false, 5060])
  page.show()
  await pass(50)
  expect([ledToOrder(), await phone.readPoints()]).toEqual([true, 5060])
})

it.each<Pose['store']>(['cancels', 'forbidden'])('stays ready, without a word, when the store %s', async (store) => {
  phone.pose.store = store
  const page = await openPurchase()
  page.followApp()
  await page.press()
  expect([toastText(), page.says()]).toEqual(['', ['通过 App Store 购买', NOTE]])
})

it('ends a purchase that was declined, after a day', async () => {
  phone.pose.store = 'declined'
  const page = await openPurchase()
  await page.press()
  await pass(120_000)
  // Two minutes don't settle a declined purchase, so the page still offers to ask. After a day, a
  // press ends it and the page sells again.
  expect(page.says()[0]).toBe('查询购买结果')
  await pass(DAY_MS)
  await page.press()
  expect([toastText(), page.says()[0]]).toEqual(['购买未完成，请稍后重试。', '通过 App Store 购买'])
})

const NOT_SEEN = '暂未查到付款，可能尚未获得批准。'
it.each<[string, Partial<Pose>, FaultOrder | undefined, string]>([
  ['still waits for a yes', { store: 'waits' }, undefined, '交易仍待 Apple 确认，请稍后查看结果。'],
  ['isn’t listed before there is one', { store: 'waits', storeQueue: 'decided' }, undefined, NOT_SEEN],
  ['never became a purchase', { store: 'fails' }, undefined, NOT_SEEN],
  [
    'can’t be asked for',
    { store: 'waits' },
    { path: '/api/v1/apple-iap/attempts/*', does: 'refuse', status: 503 },
    '暂时无法查询 App Store 购买状态，请重试。',
  ],
])('says what it has found when somebody asks for a purchase that %s', async (_name, pose, fault, expected) => {
  Object.assign(phone.pose, pose)
  const page = await openPurchase()
  await page.press()
  // Set after the first press, so that the purchase itself gets through and the fault meets the
  // question about it.
  if (fault) await phone.fail(fault)
  await page.press()
  expect([toastText(), page.says()[0]]).toEqual([expected, '查询购买结果'])
})

// The number is the balance after an hour. A declined purchase leaves the new one alone, 5060; one
// approved late is credited as well, 5120.
it.each<[string, Partial<Pose>, number]>([
  ['it was declined', { store: 'declined' }, 5060],
  ['it is approved later', { store: 'waits-long' }, 5120],
  ['it is approved later, and isn’t listed before', { store: 'waits-long', storeQueue: 'decided' }, 5120],
])('sells anew after ten minutes to whoever knows that they may pay twice: %s', async (_name, pose, points) => {
  Object.assign(phone.pose, pose)
  const page = await openPurchase()
  await page.press()
  expect(page.offers.canBuyAnew).toBe(false)
  await pass(10 * 60_000)
  // The offers work this out when they read the attempt, not as time runs. The page must therefore
  // have read it again during these ten minutes.
  expect(page.offers.canBuyAnew).toBe(true)

  phone.pose.store = 'buys'
  // Cancelling comes first: the second round then finds the old purchase still noted and the
  // balance still 5000, and confirming buys.
  for (const answer of ['cancelled', 'confirmed'] as const) {
    expect([page.says()[0], await phone.readPoints()]).toEqual(['查询购买结果', 5000])
    page.buyAnew()
    await pass(50)
    expect(messages.state.modals[0]?.content).toContain('也会付款')
    messages.state.modals[0]?.answer(answer)
    await pass(50)
  }
  expect([ledToOrder(), await phone.readPoints(), page.says()[0]]).toEqual([true, 5060, '通过 App Store 购买'])
  // An hour is enough for the long wait to be approved. The new purchase has taken the old one's
  // place on the page, so settling has to find the old one.
  await pass(HOUR_MS)
  await settlePendingApplePurchases()
  expect(await phone.readPoints()).toBe(points)
})

it('buys nothing anew that was approved meanwhile, or of which nobody can say how it stands', async () => {
  phone.pose.store = 'waits-long'
  const page = await openPurchase()
  await page.press()
  await pass(10 * 60_000)
  phone.pose.store = 'buys'
  await phone.fail(lost('/api/v1/apple-iap/attempts/*', 'drop-request'))
  page.buyAnew()
  await pass(50)
  // Without an answer about the old purchase there is no question to confirm, because its buyer
  // couldn't be told how it stands.
  expect([messages.state.modals, toastText()]).toEqual([[], '暂时无法查询 App Store 购买状态，请重试。'])
  // Moves the clock without firing timers, so the approval is found by the second press and not by
  // the page's own asking. The 5060 that follows is the old purchase alone.
  vi.setSystemTime(Date.now() + HOUR_MS)
  page.buyAnew()
  await pass(50)
  expect([messages.state.modals, ledToOrder(), await phone.readPoints()]).toEqual([[], true, 5060])
})

it('has a new price looked at before anything is bought', async () => {
  const page = await openPurchase()
  const packages = [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 700 }]
  // The price changes to 700 minor units, ¥7.00, after the page has loaded ¥6.00, so the page
  // holds an outdated offer when pressed.
  await phone.call('/dev/finance', { packages })
  await page.press()
  // The selection is cleared, so another press can't buy at a price that nobody has chosen.
  expect([page.selected.value, toastText()]).toEqual([undefined, 'App Store 价格或可售状态已更新，请重新选择。'])
  page.select('tavlo.points.60')
  expect(page.selected.value?.priceLabel).toBe('¥7.00')
  await page.press()
  expect(await phone.readPoints()).toBe(5060)
})

it('never opens the store while its note of an earlier purchase cannot be read', async () => {
  phone.pose.store = 'waits'
  await (await openPurchase()).press()
  closePageSetups()
  const key = Object.keys(localStorage).find((name) => name.includes('apple-attempt')) ?? ''
  // Valid JSON, but a plain string and no record, so reading the note fails instead of finding
  // nothing.
  localStorage.setItem(key, '"torn"')
  // The first purchase left this entry. With it removed, finding it absent at the end shows that
  // the store wasn't opened again.
  localStorage.removeItem('posed-store-queue')
  const page = await openPurchase()
  await page.press()
  expect(page.says()).toEqual(['重新查询', '暂时无法查询 App Store 购买状态，请重试。'])
  expect(localStorage.getItem('posed-store-queue')).toBeNull()
})

it('leaves what one person has bought to them', async () => {
  // The lost call leaves the purchase paid but not credited, so there is something that the next
  // person could wrongly see or receive.
  await phone.fail(lost(VERIFY, 'drop-request'))
  const page = await openPurchase()
  await page.press()
  await phone.signInAs('xiaoman')
  await pass(50)
  const says = () => [page.says()[0], page.lastPurchase.value?.text]
  // The same page stays open across the change of person, so it must drop the owner's attempt and
  // notice by itself.
  expect([says(), await phone.readPoints()]).toEqual([['通过 App Store 购买', undefined], 5000])
  await phone.signInAs('chenmo')
  await pass(50)
  // Back with the owner, the purchase is credited and told without a press.
  expect([says()[1], await phone.readPoints()]).toEqual([EARLIER, 5060])
})
