/*
 * Plays seeded random buyers against the store purchase page and checks that money, credits and
 * notices add up. A run takes 40 steps in which the posed phone gets a store behaviour, a call may
 * be spoilt, and the buyer presses, leaves, lends the phone or restarts. Then the store simply
 * sells, a day passes, and the buyer taps until content. Runs share localStorage, the fake clock
 * and the message state, so they go one after another, and each clears the storage first and
 * closes its pages last.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../../tests/support/chance'
import { drawEnd } from '../../../../../tests/support/end-notice'
import { awaitBuyer, linger, stayMs } from '../../../../../tests/support/lingering-buyer'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import {
  isContent,
  showPointsCentre,
  showReceipt,
  wish,
  type PointsBuyer,
} from '../../../../../tests/support/points-buyer'
import { readLine } from '../../../../../tests/support/reader'
import { slowAnswers } from '../../../../../tests/support/slow-answers'
import { spoilCall } from '../../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../../tests/support/walked-pages'
import { settlePendingApplePurchases } from '../../app-store/settle-at-start'
import { leavePointsBuy } from '../points-pages'
import { describeStorePurchase } from './store-view'
import { useStorePurchase } from './use-store-purchase'

const OWN = 'chenmo'
const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const CALLS = ['*', 'products', 'attempts', 'attempts/*', 'transactions/verify', 'transactions/verify']
const SPOILT = CALLS.map((path) => ({ path: `/api/v1/apple-iap/${path}` }))
/**
 * 'buys' stands twice so that an even draw gives it two chances in eight, against one for each
 * other behaviour.
 */
const DEEDS = ['buys', 'buys', 'cancels', 'waits', 'waits-long', 'declined', 'forbidden', 'fails'] as const
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  messages.setDrawn(true)
})
afterEach(() => {
  messages.setDrawn(false)
  vi.restoreAllMocks()
  vi.useRealTimers()
})

function showSale(query: Record<string, string>, chance: Chance, buyer: PointsBuyer): WalkedPage {
  const { result, ...page } = openPageSetup(
    () => {
      const purchase = useStorePurchase()
      readLine(
        () => purchase.lastPurchase.value?.orderId ?? '',
        (orderId) => buyer.told.add(orderId),
      )
      return purchase
    },
    query,
    ({ lastPurchase }) => drawEnd(lastPurchase.value),
  )
  const { offers, isLocked, isBuying, isChecking } = result
  const sells = (): boolean => !describeStorePurchase(offers).retryAvailable
  function submit(): void {
    // The wish is counted before submitting, because submit can change the very offers that
    // sells() reads. A press that merely asks about an earlier purchase is no wish.
    if (sells()) wish(buyer)
    result.submit()
  }
  return {
    ...page,
    sells,
    // Read while another person is signed in: an attempt or a retried order on the page then
    // belongs to somebody else.
    isPrivate: () => offers.attempt !== null || Boolean(offers.retry?.order),
    // The order matters: the closing loop takes the first entry, which is submit whenever the page
    // isn't busy. Three copies of submit make it the likeliest press in a random pick. Leaving is
    // offered even while the page is busy or locked.
    presses() {
      const isBusy = isBuying.value || isChecking.value || describeStorePurchase(offers).submitDisabled
      return [
        ...(isBusy ? [] : [submit, submit, submit]),
        ...(offers.canBuyAnew && !isBusy ? [result.buyAnew] : []),
        ...(isLocked.value ? [] : [() => result.select(chance.pick(offers.packages)?.id ?? '')]),
        leavePointsBuy,
      ]
    },
  }
}

/** Presses anything, leaves at any moment and loses many calls, and buys again after a page has said that the points are there. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  localStorage.clear()
  const phone = await openBuyerPhone(OWN)
  Object.assign(phone.pose, { system: 'ios', storeQueue: chance.pick(['whole', 'decided']) })

  const hurryAnswers = slowAnswers(chance)
  const buyer: PointsBuyer = { wishes: 0, told: new Set() }
  /** How often they have said that an earlier purchase may be paid as well. */
  let extraWishes = 0
  const walk = walkPages({
    start: () => showPointsCentre(phone),
    pageFor(url) {
      const query = parseQuery(url.split('?')[1])
      if (url.includes('points-buy')) return showSale(query, chance, buyer)
      return url.includes('points-success') ? showReceipt(query, buyer) : null
    },
  })
  /** The shell looks for what was paid whenever the app is shown. */
  function show(): void {
    void settlePendingApplePurchases()
    walk.top().show()
  }
  async function leave(): Promise<void> {
    walk.top().hide()
    // Eleven minutes is longer than the ten after which an unfinished purchase may be bought anew.
    // Setting the system time moves the clock without firing timers, as if the app had been
    // asleep.
    const ms = chance.pick([100, 5000, 60_000, 11 * 60_000]) ?? 0
    vi.setSystemTime(Date.now() + ms)
    show()
  }
  /** Some want to buy at once. */
  async function restart(): Promise<void> {
    walk.restart()
    // The count drops once in the restarting step itself, so the pauses are chosen at 4, 3, 2 and
    // 1: four short ones of 20 or 500 ms before longer ones can come again.
    hurriedSteps = 5
    void settlePendingApplePurchases()
  }
  let hurriedSteps = 0
  let isForeign = false
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    // Once true it stays true, so a single glimpse of the owner's purchase fails the whole run.
    isForeign ||= walk.top().isPrivate()
    await phone.signInAs(OWN)
    await pass(100)
  }
  async function press(): Promise<void> {
    const [question] = messages.state.modals
    // A question covers the page, so it is answered before anything else can be pressed.
    if (!question) return void chance.pick(walk.top().presses())?.()
    const isYes = chance.isIn(0.5)
    // Each yes accepts that an earlier purchase may be paid as well, which raises the highest
    // allowed number of payments by one.
    if (isYes) extraWishes += 1
    question.answer(isYes ? 'confirmed' : 'cancelled')
  }

  for (let step = 0; step < 40; step += 1) {
    phone.pose.store = chance.pick(DEEDS) ?? 'buys'
    phone.pose.storeAnswer = chance.pick(['after', 'after', 'never'] as const) ?? 'after'
    linger(phone.pose, chance)
    if (chance.isIn(0.4)) await spoilCall(phone, chance, SPOILT)
    const deed = chance.isIn(0.8) ? press : chance.pick([leave, leave, lendPhone, restart])
    await deed?.()
    hurriedSteps -= 1
    await pass(chance.pick(hurriedSteps > 0 ? [20, 500] : [20, 500, 3000, 30_000]) ?? 0)
    await awaitBuyer()
    // Faults that no call has met are dropped here, so that they don't pile up over the steps.
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  }

  // With a good network and a day later everybody gets what they wanted.
  hurryAnswers()
  Object.assign(phone.pose, { store: 'buys', storeAnswer: 'after' })
  // Cancelled rather than confirmed, so that a question left open adds no payment that extraWishes
  // hasn't counted.
  messages.state.modals[0]?.answer('cancelled')
  await pass(100_000)
  vi.setSystemTime(Date.now() + DAY_MS)
  await restart()
  const countPaid = (): number => {
    // One transaction may be sent several times, so distinct ids are counted and not calls.
    const sales = phone.sent.filter(({ path }) => path === '/dev/store-transactions')
    return new Set(sales.map(({ body }) => body.transactionId)).size
  }
  /** A buyer who has paid is told so without another press. */
  let isLed = true
  for (let tap = 0; tap < 20 && !isContent(buyer); tap += 1) {
    await pass(3000)
    // Read before the press, which may turn a selling page into one that waits.
    const isBuying = walk.top().sells()
    void walk.top().presses()[0]?.()
    await pass(stayMs(phone.pose) + 10_000)
    // Fails when a tap on a selling page leaves the buyer discontent although enough was paid
    // before. With 3 wishes and 3 payments it turns false; with 2 payments it stays, since one
    // purchase is still due.
    isLed &&= !isBuying || isContent(buyer) || countPaid() < buyer.wishes
  }
  const paid = countPaid()
  const credited = (await phone.readBooks()).orders.length
  const end = { seed, isForeign, isLed, paid, credited, wishes: buyer.wishes, told: buyer.told.size, extraWishes }
  closePageSetups()
  walk.close()
  await pass(100_000)
  messages.hideToast()
  phone.close()
  return end
}

it("takes money once for each wish and tells so, whatever buyers do in the phone's own store", async () => {
  const ends: Awaited<ReturnType<typeof buyAtRandom>>[] = []
  for (const seed of seedsOr([1, 2, 3, 5, 8, 18, 27, 32, 41, 62])) ends.push(await buyAtRandom(seed))
  // With 3 wishes and 1 accepted extra, 3 or 4 payments pass and 5 fail, and the books must hold
  // exactly as many orders as were paid.
  const isSound = ({ isForeign, isLed, paid, credited, wishes, told, extraWishes }: (typeof ends)[number]): boolean =>
    !isForeign && isLed && paid === credited && told >= wishes && paid >= wishes && paid <= wishes + extraWishes
  // Comparing the failed ends with an empty list prints their seeds and counts, so that a run can
  // be repeated.
  expect(ends.filter((end) => !isSound(end))).toEqual([])
})
