/*
 * Plays buyers who press at random on the wallet purchase page while calls fail, users change and
 * the clock jumps, and then checks the money. A run has two phases: 40 disturbed steps, then up to
 * 20 steps on a good network in which the buyer goes on until content. One buyer record is shared
 * by the pages of a run and collects wishes and told orders, while the payments are counted in the
 * books of the simulated server. The test compares these three numbers at the end.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { useLayer } from '@/platform/layers'
import { openBuyerPhone, spoilOrderNote } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { drawEnd } from '../../../../tests/support/end-notice'
import { awaitBuyer, linger, stayMs, visitAnyhow } from '../../../../tests/support/lingering-buyer'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import {
  isContent,
  showPointsCentre,
  showReceipt,
  wish,
  type PointsBuyer,
} from '../../../../tests/support/points-buyer'
import { readLine } from '../../../../tests/support/reader'
import { slowAnswers } from '../../../../tests/support/slow-answers'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../tests/support/walked-pages'
import { WALLET_PROVIDERS } from '../payments/wallets'
import { leavePointsBuy, openPointsOutcome } from './points-pages'
import { describePointsPurchase } from './purchase/points-purchase-view'
import { usePointsPurchase } from './purchase/use-points-purchase'

const OWN = 'chenmo'
const CALLS = ['point-orders', 'point-orders*', 'point-orders/*', 'point-orders/*', 'finance/*', 'point-packages']
const SPOILT = CALLS.map((path) => ({ path: `/api/v1/${path}` }))
/**
 * Moves the fake clock and lets promises settle between timers. Plain waiting would hang, since
 * the timers are faked.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/**
 * Mounts the real purchase logic and wraps it as a page that the walk can press, hide and show. An
 * order counts as told only while the wallet question is closed, because that question would cover
 * the notice.
 */
function showSale(query: Record<string, string>, chance: Chance, buyer: PointsBuyer): WalkedPage {
  const { result, ...page } = openPageSetup(
    () => {
      const purchase = usePointsPurchase()
      const { payment, closeConfirmation } = purchase
      useLayer({ back: closeConfirmation, isShown: () => payment.isConfirming })
      readLine(
        () => (payment.isConfirming ? '' : (payment.lastPurchase?.orderId ?? '')),
        (orderId) => buyer.told.add(orderId),
      )
      return purchase
    },
    query,
    ({ payment }) => drawEnd(payment.lastPurchase),
  )
  const { offers, payment, canPay, isLocked } = result
  // Counts the wish before paying, so that a payment whose answer gets lost still has its wish to
  // be compared with.
  function pay(): unknown {
    wish(buyer)
    return result.pay()
  }
  return {
    ...page,
    sells: () => payment.isConfirming && canPay.value,
    isPrivate: () => payment.watchedId !== '' || Boolean(offers.retry?.order),
    // Offers what a buyer could press now. Repeated entries give a press more weight, and the
    // order matters too: the last phase takes the first entry, which is pay while the question is
    // open and payable, and otherwise submit if it is enabled.
    presses() {
      const { submitDisabled } = describePointsPurchase(offers, payment)
      if (offers.status === 'loading' || payment.isPaying) return [leavePointsBuy]
      if (payment.isConfirming) {
        const choose = (): void => result.selectMethod(chance.pick(WALLET_PROVIDERS) ?? 'wechat')
        return [...(canPay.value ? [pay, pay] : []), choose, result.closeConfirmation]
      }
      const choosePackage = (): void => result.select(chance.pick(offers.packages)?.id ?? '')
      const retried = offers.retry?.order
      return [
        ...(submitDisabled ? [] : [result.submit, result.submit, result.submit]),
        ...(isLocked.value ? [] : [choosePackage, choosePackage]),
        ...(retried ? [() => openPointsOutcome({ orderId: retried.orderId }, true)] : []),
        leavePointsBuy,
      ]
    },
  }
}

/** Presses anything, leaves at any moment and loses many calls, and buys again after a page has said that the points are there. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone(OWN)
  phone.pose.system = chance.pick(['android', 'android', 'harmony']) ?? 'android'
  const funding = chance.pick(['multi', 'multi', 'multi', 'sandbox'])
  await phone.call('/dev/finance', { funding, keepsOrdersCreated: chance.isIn(0.5) })

  const hurryAnswers = slowAnswers(chance)

  // Told orders are a set, so hearing twice of the same order counts once.
  const buyer: PointsBuyer = { wishes: 0, told: new Set() }
  const walk = walkPages({
    start: () => showPointsCentre(phone),
    pageFor(url) {
      const query = parseQuery(url.split('?')[1])
      if (url.includes('points-buy')) return showSale(query, chance, buyer)
      return url.includes('points-success') ? showReceipt(query, buyer) : null
    },
  })

  let isForeign = false
  // Looks at the top page while the other user is signed in, after half a second for it to react.
  // One sight of an order there marks the whole run, since `||=` keeps the finding.
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    isForeign ||= walk.top().isPrivate()
    await phone.signInAs(OWN)
    await pass(100)
  }
  async function leave(): Promise<void> {
    walk.top().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    walk.top().show()
  }
  /** In wallets that were left open. */
  async function payLater(): Promise<void> {
    const open = (await phone.readBooks()).payments.filter(({ state }) => state === 'pending')
    for (const { paymentId } of open) await phone.call('/dev/payments', { paymentId, isPaid: true })
  }
  // Doesn't wait for what the press started, so that later steps can fall into the middle of a
  // running purchase.
  const press = async (): Promise<void> => void chance.pick(walk.top().presses())?.()
  /** Some want to buy at once. */
  async function restart(): Promise<void> {
    walk.restart()
    // The count drops before the wait is chosen, so 5 gives four short waits, at 4, 3, 2 and 1,
    // beginning with the step of the restart itself.
    hurriedSteps = 5
  }
  let hurriedSteps = 0
  /** A phone that has lost its note shows the newest order, which may have been told already. */
  let mayRepeat = false
  async function spoilNote(): Promise<void> {
    spoilOrderNote()
    mayRepeat = true
  }

  /** For a while the provider can't be asked what was paid. At first it sends the server no word of it either. */
  const isSilentAt = (step: number): boolean => step >= 10 && step < 30
  // Steps 10 to 19 lack both ways of learning of a payment. In steps 20 to 29 only the reconcile
  // call is refused, and from step 30 both work again.
  const isMuteAt = (step: number): boolean => step >= 10 && step < 20

  for (let step = 0; step < 40; step += 1) {
    visitAnyhow(phone.pose, chance)
    if (chance.isIn(0.4)) await spoilCall(phone, chance, SPOILT)
    await phone.call('/dev/finance', { isProviderSilent: isMuteAt(step) })
    if (isSilentAt(step)) await phone.fail({ path: '/api/v1/point-orders/*/reconcile', does: 'refuse', status: 503 })
    if (chance.isIn(0.1)) await refuseForGood(phone, chance, [{ path: '/api/v1/point-orders' }])
    const deed = chance.isIn(0.8) ? press : chance.pick([leave, lendPhone, payLater, payLater, restart, spoilNote])
    await deed?.()
    hurriedSteps -= 1
    await pass(chance.pick(hurriedSteps > 0 ? [20, 500] : [20, 500, 3000, 100_000]) ?? 0)
    await awaitBuyer()
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  }

  // With a good network everybody gets what they wanted: half of them a day later, the others at once, although a cancel is lost.
  hurryAnswers()
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'after', wallets: 'all' })
  if (chance.isIn(0.5)) await payLater()
  await pass(200_000)
  linger(phone.pose, chance)
  if (chance.isIn(0.5)) await phone.call('/dev/finance', { skipSeconds: 86_400 })
  else await phone.fail({ path: '/api/v1/point-orders/*/cancel', does: 'drop-request', times: 1 })
  if (!isContent(buyer)) walk.restart()
  const countPaid = async () => (await phone.readBooks()).payments.filter(({ captured }) => captured).length
  /** A buyer who has paid is told so without another press. */
  let isLed = true
  // The bound of 20 turns a buyer who is never satisfied into a failed comparison instead of an
  // endless loop.
  for (let step = 0; step < 20 && !isContent(buyer); step += 1) {
    await pass(3000)
    // Has to be read before the press, which changes the page.
    const isBuying = walk.top().sells()
    void walk.top().presses()[0]?.()
    await pass(stayMs(phone.pose) + 10_000)
    // Fails when a press on pay has left a buyer discontent although the books already hold a
    // payment for every wish. With 2 wishes and 2 paid it turns false; with 1 paid it stays true,
    // as money is still missing. A lost note excuses the buyer, because the page may then show an
    // order that was told before.
    isLed &&= !isBuying || mayRepeat || isContent(buyer) || (await countPaid()) < buyer.wishes
  }
  // Has the server hear of what was paid for orders that nobody looks at any more.
  await phone.call('/api/v1/point-orders')
  const paid = await countPaid()
  const end = { seed, isForeign, isLed, wishes: buyer.wishes, told: buyer.told.size, paid }
  closePageSetups()
  walk.close()
  // Lets timers that are still waiting run out before the phone is closed, so that they don't
  // reach into the next seed.
  await pass(100_000)
  phone.close()
  return end
}

it('takes money once for each wish and tells so, whatever its buyers do', async () => {
  const ends: Awaited<ReturnType<typeof buyAtRandom>>[] = []
  // The seeds run one after another because they share the fake clock.
  for (const seed of seedsOr([1, 2, 3, 5, 8, 13, 34, 57, 101, 104, 239, 843397])) ends.push(await buyAtRandom(seed))
  // More paid than wished means money was taken twice, and fewer told than wished means a buyer
  // wasn't informed, so both numbers must match exactly.
  const isSound = ({ isForeign, isLed, wishes, told, paid }: (typeof ends)[number]): boolean =>
    !isForeign && isLed && told === wishes && paid === wishes
  // Comparing the unsound ends with an empty list prints their seeds and counts when it fails.
  expect(ends.filter((end) => !isSound(end))).toEqual([])
  // Keeps the check above from passing on runs in which nobody bought a second time.
  expect(ends.some(({ wishes }) => wishes > 1)).toBe(true)
})
