/*
 * Runs purchases from loading the packages to the credited balance, against a posed phone whose
 * store and server can be made to misbehave. Each test sets the store's behaviour or orders a
 * fault, buys, and then looks again as the page would. What counts in the end is the balance
 * compared with the one read before the test, so a double credit shows as 120 instead of 60. Store
 * queue and notes live in localStorage, which is why it is cleared around each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import type { Pose } from '../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../service/fault-orders'
import { subscribePointsArrived } from '../points-arrived'
import { readOrderNote } from '../points/points-order-note'
import { loadApplePackages } from './apple-catalog'
import { readAppleAttempt } from './attempt-journal'
import { purchaseApplePoints } from './buy-points'
import { settlePendingApplePurchases } from './settle-at-start'
import { settleAppleTransactions } from './settle-purchases'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let pointsBefore: number
beforeEach(async () => {
  // Only the date is faked. Real timers go on running, so whatever waits on them isn't stuck.
  vi.useFakeTimers({ toFake: ['Date'] })
  localStorage.clear()
  phone = await openBuyerPhone()
  Object.assign(phone.pose, { system: 'ios', store: 'buys' })
  pointsBefore = await phone.readPoints()
})
afterEach(() => {
  phone.close()
  localStorage.clear()
  vi.useRealTimers()
})

async function buy(isActive?: () => boolean) {
  const { catalog, packages } = await loadApplePackages()
  const chosen = packages.find(({ points }) => points === 60)
  if (!chosen) throw new Error('60 points are not sold')
  return purchaseApplePoints({ catalog, chosen, isActive })
}

/** What the purchase page does when it is opened. */
async function look() {
  const { catalog } = await loadApplePackages()
  // A failed settlement becomes its message, so a test can still see whether the record is open.
  const settled = await settleAppleTransactions(catalog).catch((error: Error) => error.message)
  return { settled, isOpen: readAppleAttempt(catalog) !== null }
}

const credited = async (): Promise<number> => (await phone.readPoints()) - pointsBefore
const lost = (does: 'drop-request' | 'drop-answer'): FaultOrder => ({
  path: '/api/v1/apple-iap/transactions/verify',
  does,
  times: 1,
})
const pass = (ms: number): void => void vi.setSystemTime(Date.now() + ms)

it('credits a purchase once, and remembers nothing of it', async () => {
  expect(await buy()).toMatchObject({ state: 'delivered', recovered: false })
  // An empty list shows that the transaction has left the queue: one still there would be settled
  // a second time and listed.
  expect(await look()).toEqual({ settled: [], isOpen: false })
  expect(await credited()).toBe(60)
})

it.each<[Pose['store'], string]>([
  ['cancels', 'cancelled'],
  ['forbidden', 'notAllowed'],
])('lets somebody buy again whose store %s', async (store, kind) => {
  phone.pose.store = store
  await expect(buy()).rejects.toMatchObject({ kind })
  phone.pose.store = 'buys'
  await buy()
  expect(await credited()).toBe(60)
})

it.each([lost('drop-request'), lost('drop-answer')])(
  'credits what was paid when the server was lost: %o',
  async (fault) => {
    await phone.fail(fault)
    // The id is in the attempt because it is journaled before the server is asked to verify.
    await expect(buy()).rejects.toMatchObject({ kind: 'delivery', attempt: { transactionId: expect.any(String) } })
    // This one stops at the open record, before the store or the server is asked for anything.
    await expect(buy()).rejects.toMatchObject({ kind: 'delivery' })
    expect(await look()).toEqual({ settled: [expect.objectContaining({ state: 'delivered' })], isOpen: false })
    expect(await credited()).toBe(60)
  },
)

it('credits at a start what was approved meanwhile, and keeps it for the page to tell', async () => {
  phone.pose.store = 'waits'
  await expect(buy()).rejects.toMatchObject({ kind: 'pending' })
  pass(MINUTE_MS)
  const arrived = vi.fn()
  const stop = subscribePointsArrived(arrived)
  await settlePendingApplePurchases()
  stop()
  expect([await credited(), arrived.mock.calls.length]).toEqual([60, 1])
  const asked = phone.sent.length
  await settlePendingApplePurchases()
  // The first start ended the record and finished the transaction, so a second has nothing to
  // verify.
  expect(phone.sent.slice(asked).filter(({ path }) => path.endsWith('/verify'))).toEqual([])
  const [order] = (await phone.readBooks()).orders
  // The order id is the third entry of the note, after the attempt's id and the product's.
  expect([await look(), readOrderNote()?.[2]]).toEqual([{ settled: [], isOpen: false }, order?.orderId])
  expect(await credited()).toBe(60)
})

it.each<Pose['store']>(['declined', 'fails'])('ends after a day what the store has forgotten: %s', async (store) => {
  phone.pose.store = store
  await expect(buy()).rejects.toMatchObject({ kind: 'pending' })
  phone.pose.store = 'buys'
  pass(MINUTE_MS)
  expect(await look()).toMatchObject({ isOpen: true })
  // With the minute before, the record is now 86,460,000 ms old, just over the 86,400,000 of a
  // day. Neither store nor server knows of it, so settling gives null and clears it.
  pass(DAY_MS)
  expect(await look()).toEqual({ settled: [], isOpen: false })
  await buy()
  expect(await credited()).toBe(60)
})

it.each([403, 410, 451])('lets somebody buy again whose payment is refused for good: %i', async (status) => {
  // Both ways of asking the server are refused, since a settlement that gets nothing from
  // verifying goes on to look the attempt up by its token.
  for (const path of ['transactions/verify', 'attempts/*']) {
    const refusal = { does: 'refuse', status, code: 'unheard_of', times: 1, isFinal: true } as const
    await phone.fail({ path: `/api/v1/apple-iap/${path}`, ...refusal })
  }
  await expect(buy()).rejects.toMatchObject({ kind: 'delivery' })
  // While the queue held the transaction, its record would stay open at any age as long as the
  // server gave no settlement. Only a purchase the store no longer shows can end after a day.
  localStorage.removeItem('posed-store-queue')
  pass(MINUTE_MS)
  expect(await look()).toMatchObject({ isOpen: true })
  pass(DAY_MS)
  expect(await look()).toEqual({ settled: [], isOpen: false })
  await buy()
  expect(await credited()).toBe(60)
})

it('credits what was paid before the app was installed anew, before anything else is bought', async () => {
  await phone.fail(lost('drop-request'))
  await expect(buy()).rejects.toThrow('购买结果暂未核验')
  const queue = localStorage.getItem('posed-store-queue') ?? ''
  localStorage.clear()
  // Only the store's queue outlives the new install. The attempt's note is gone, so the purchase
  // has to be found through the queue.
  localStorage.setItem('posed-store-queue', queue)
  expect(await buy()).toMatchObject({ state: 'delivered', recovered: true })
  // 60 and not 120: the second call recovered the first purchase and bought nothing itself.
  expect(await credited()).toBe(60)
})

it('sells nothing anew while nobody may ask whose the paid purchase in the store is', async () => {
  await phone.fail(lost('drop-request'))
  await expect(buy()).rejects.toThrow('购买结果暂未核验')
  const queue = localStorage.getItem('posed-store-queue') ?? ''
  localStorage.clear()
  localStorage.setItem('posed-store-queue', queue)
  // Not a 404, so it doesn't prove that the purchase is somebody else's. Taken as a no, it would
  // be skipped and the buyer would pay twice.
  await phone.fail({ path: '/api/v1/apple-iap/attempts/*', does: 'refuse', status: 403, times: 1 })
  await expect(buy()).rejects.toMatchObject({ kind: 'query' })
  expect(await buy()).toMatchObject({ state: 'delivered', recovered: true })
  expect(await credited()).toBe(60)
})

it('settles nothing for somebody else', async () => {
  await phone.fail(lost('drop-request'))
  await expect(buy()).rejects.toThrow('购买结果暂未核验')
  await phone.signInAs('linwan')
  // The other account has a journal key of its own, and the transaction isn't its own, so it is
  // passed over and stays in the queue for its buyer.
  expect(await look()).toEqual({ settled: [], isOpen: false })
  await phone.signInAs('chenmo')
  expect(await look()).toMatchObject({ settled: [{ state: 'delivered' }] })
  expect(await credited()).toBe(60)
})

it('buys nothing at another price, and nothing for a page that was left', async () => {
  const { catalog, packages } = await loadApplePackages()
  const [chosen] = packages
  if (!chosen) throw new Error('Nothing is sold')
  // One less than the store asks. The price is compared before anything is written down, so no
  // record is left behind.
  const cheaper = { ...chosen, applePrice: { ...chosen.applePrice, amount: chosen.applePrice.amount - 1 } }
  await expect(purchaseApplePoints({ catalog, chosen: cheaper })).rejects.toThrow('App Store 价格或可售状态已更新')
  // The page counts as left from the start, so this ends right after the offer is confirmed,
  // before a token is asked for.
  await expect(buy(() => false)).rejects.toThrow('已离开积分购买')
  expect(await look()).toEqual({ settled: [], isOpen: false })
  expect(await credited()).toBe(0)
})
