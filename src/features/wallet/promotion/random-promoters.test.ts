/*
 * Lets random buyers loose on the promotion pages under fake timers, and checks that each wish is
 * paid once and that the pages say so. `promoteAtRandom` takes forty steps of presses, absences,
 * lost calls and provider changes, then a calm stretch in which the buyer presses on until
 * content. The `show` functions wrap each page as a `WalkedPage`, whose presses follow from what
 * it shows at that moment. Pages and walk share one `Buyer`, whose wishes and read orders are
 * compared with the captured payments at the end.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { openPage, pressBack } from '@/platform/page-host'
import { returnToApp } from '../../../../dev/posed-phone/cover-app'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { drawEnd } from '../../../../tests/support/end-notice'
import { awaitBuyer, linger, stayMs, visitAnyhow } from '../../../../tests/support/lingering-buyer'
import { openPageSetup } from '../../../../tests/support/page-setup'
import { readLine } from '../../../../tests/support/reader'
import { slowAnswers } from '../../../../tests/support/slow-answers'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../tests/support/walked-pages'
import { returnToOrders } from '../orders/order-pages'
import { useHotPromoOrder } from '../orders/use-hot-promo-order'
import { missingAppsAdvice } from '../payments/payment-methods'
import { useHotPromo } from './use-hot-promo'

const OWN = 'linwan'
const WORK = 'drama-umbrella'
const SALE = '/pages/biz/hot-promo'
const ORDER = '/pages/me/hot-promo-order-detail'
const CALLS = ['promotion-orders', 'promotion-orders*', 'promotion-orders/*', 'promotion-orders/*', 'finance/*']
const OTHERS = ['promotion-packages', 'dramas*']
const SPOILT = [...CALLS, ...OTHERS].map((path) => ({ path: `/api/v1/${path}` }))
const REFUSED = ['promotion-orders', 'promotion-orders', 'promotion-orders/*/*'].map((path) => ({
  path: `/api/v1/${path}`,
}))
/**
 * Time stands still between calls of this. The async variant also lets promises settle between
 * timers, which page loads and requests need.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

type BuyerPhone = Awaited<ReturnType<typeof openBuyerPhone>>

/** What somebody wants, and what the pages have told them. */
interface Buyer {
  /** How many promotions they have wanted so far. One press too many is still the same wish. */
  wishes: number
  /** The orders of which they have read that they are paid. */
  told: Set<string>
  /** What they had been told when they pressed "pay". Null once they have pressed anything else. */
  toldBefore: ReadonlySet<string> | null
  /** Who chooses anew is done with the wallet that was open for the choice before, and the provider has told what came of it. */
  choose(offer: string): Promise<void>
}
/**
 * True at the start, with 0 told for 0 wishes, so the first "pay" makes the first wish. Until its
 * order has been read as paid, further presses belong to the same wish.
 */
const isContent = ({ wishes, told }: Buyer): boolean => told.size >= wishes

function showSale(query: Record<string, string>, chance: Chance, buyer: Buyer, mayChoose: () => boolean): WalkedPage {
  const { result, ...page } = openPageSetup(
    () => {
      const sale = useHotPromo()
      readLine(
        () => sale.attempt.lastPurchase?.orderId ?? '',
        (id) => buyer.told.add(id),
      )
      return sale
    },
    query,
    ({ attempt }) => drawEnd(attempt.lastPurchase),
  )
  const { offers, attempt, canPay, canRetry, isLocked, errorMessage } = result
  const isBusy = () => offers.status === 'loading' || attempt.isPaying
  /** They are told to come back with one. */
  const lacksWallet = () => missingAppsAdvice(offers.methods) === errorMessage.value
  async function pay(): Promise<void> {
    if (isContent(buyer)) buyer.wishes += 1
    // A copy, because `told` goes on growing while the payment runs. `pageFor` compares the order
    // that opens next with it. Both this and the wish must be settled before `result.pay()`
    // starts.
    buyer.toldBefore = new Set(buyer.told)
    await buyer.choose(`${offers.releaseId}:${offers.packageId}`)
    await result.pay()
  }
  return {
    ...page,
    sells: () => canPay.value && !attempt.isPaying,
    // Another account must see neither an order nor the owner's work here. `lendPhone` asks this
    // after signing somebody else in.
    isPrivate: () => attempt.orderId !== '' || offers.works.some(({ releaseId }) => releaseId === WORK),
    // A work is chosen and nothing is running, yet the page offers neither payment nor retry, and
    // doesn't ask for a missing wallet either.
    isStuck: () => !isBusy() && offers.releaseId !== '' && !canPay.value && !canRetry.value && !lacksWallet(),
    presses() {
      if (isBusy()) return [pressBack]
      const choices = [
        () => result.select(chance.pick(offers.packages)?.id ?? ''),
        () => result.selectRelease(chance.pick(offers.works)?.releaseId ?? ''),
        () => result.selectMethod('alipay'),
      ]
      const others = offers.packages.filter(({ id }) => id !== offers.packageId)
      const chooseOther = () => result.select(chance.pick(others)?.id ?? '')
      // The order matters: the calm stretch at the end presses the first entry. A refused buyer
      // thus picks another package before paying, and a page that can't sell yet is retried or
      // given a work. "Pay" stands three times so that random presses hit it more often.
      return [
        // Who was refused may want something else.
        ...(attempt.error && !isLocked.value && mayChoose() ? [chooseOther] : []),
        ...(canPay.value ? [pay, pay, pay] : []),
        ...(canRetry.value ? [result.load] : []),
        ...(errorMessage.value && attempt.orderId ? [result.inspectOrder] : []),
        ...(offers.releaseId ? [] : [() => result.selectRelease(WORK)]),
        ...(isLocked.value || !mayChoose() ? [] : choices),
        pressBack,
      ]
    },
  }
}

function showOrder(query: Record<string, string>, { told }: Buyer): WalkedPage {
  const { result, ...page } = openPageSetup(() => {
    const shown = useHotPromoOrder()
    // An unpaid order gives an empty line, so only an order shown as paid counts as told.
    readLine(
      () => (shown.order.value?.status === 'paid' ? shown.order.value.id : ''),
      (id) => told.add(id),
    )
    return shown
  }, query)
  const { order, load } = result
  const ways = [pressBack, () => returnToOrders('hot-promo')]
  // Loading comes first while there is no order, so that the calm stretch tries again instead of
  // going back.
  const presses = () => (order.value ? ways : [() => load(), ...ways])
  return { ...page, presses, sells: () => false, isPrivate: () => order.value !== null }
}

/** The tab and the list of orders from which a sale begins. */
function showWays(phone: BuyerPhone): WalkedPage {
  async function openNewestOrder(): Promise<void> {
    const newest = (await phone.readPaymentsFor('promotion_order')).at(-1)
    if (newest) await openPage(ORDER, { id: newest.payableId })
  }
  return {
    // The sale with its work already chosen comes first, as the calm stretch starts from there.
    // The second way in leaves the work for the buyer to choose.
    presses: () => [() => openPage(SALE, { releaseId: WORK }), () => openPage(SALE), openNewestOrder],
    sells: () => false,
    isPrivate: () => false,
    show: () => undefined,
    hide: () => undefined,
    close: () => undefined,
  }
}

/** Presses anything, leaves at any moment and loses many calls, and buys again after a page has said that it is paid. */
async function promoteAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone(OWN)
  await phone.call('/dev/finance', { funding: chance.pick(['alipay_sandbox', 'alipay_sandbox', 'sandbox']) })

  const hurryAnswers = slowAnswers(chance)
  const readPayments = () => phone.readPaymentsFor('promotion_order')
  let openWallets: string[] = []
  let chosen = ''
  const buyer: Buyer = {
    wishes: 0,
    told: new Set(),
    toldBefore: null,
    async choose(offer) {
      // The same offer keeps its open wallets, since a late payment there still serves the same
      // wish. For a new one, such as another package of the same work, they are dropped, so
      // `payLater` can't pay for the old choice.
      if (chosen === offer) return
      chosen = offer
      openWallets = []
      returnToApp()
      await phone.call('/dev/finance', { skipSeconds: 5 })
    },
  }
  /** A press for something new has led to what they knew. */
  let isStale = false
  /** Nothing on the page leads on. */
  let isStuck = false
  const walk = walkPages({
    start: () => showWays(phone),
    pageFor(url) {
      const query = parseQuery(url.split('?')[1])
      // While a second window is open the buyer changes no choice. The check is a function because
      // windows come and go after the page was opened.
      if (url.startsWith(SALE)) return showSale(query, chance, buyer, () => !walk.hasOtherWindow())
      if (!url.startsWith(ORDER)) return null
      // Pressing "pay" for something new must not end at an order already read as paid. Once true
      // it stays true, whatever follows.
      isStale ||= buyer.toldBefore?.has(query.id ?? '') === true
      return showOrder(query, buyer)
    },
  })

  let isForeign = false
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    // Asked while the other account is still signed in and the page has had 500 ms to react.
    isForeign ||= walk.top().isPrivate()
    await phone.signInAs(OWN)
    await pass(100)
  }
  async function leave(): Promise<void> {
    walk.top().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    walk.top().show()
  }
  async function payLater(): Promise<void> {
    const paymentId = chance.pick(openWallets)
    if (paymentId) await phone.call('/dev/payments', { paymentId, isPaid: true })
  }
  async function press(): Promise<void> {
    // Cleared before the press, because `pay` sets it again. The press isn't awaited, so the buyer
    // can leave or press something else while it still runs.
    buyer.toldBefore = null
    void chance.pick(walk.top().presses())?.()
  }
  async function changeProvider(): Promise<void> {
    const unpaidPromotions = chance.pick(['reserved', 'submitted', 'provider_unavailable'])
    await phone.call('/dev/finance', { unpaidPromotions })
  }
  /** Some want to buy at once. */
  async function restart(): Promise<void> {
    walk.restart()
    // The count drops before the wait in the same step, so this step and the three after it wait
    // 500 ms at most.
    hurriedSteps = 5
  }
  let hurriedSteps = 0
  async function changeWindow(): Promise<void> {
    buyer.toldBefore = null
    walk.changeWindow()
  }

  const deeds = [leave, lendPhone, payLater, restart, restart, changeWindow, changeProvider]
  const seen = new Set<string>()
  for (let step = 0; step < 40; step += 1) {
    visitAnyhow(phone.pose, chance)
    if (chance.isIn(0.4)) await spoilCall(phone, chance, SPOILT)
    if (chance.isIn(0.2)) await refuseForGood(phone, chance, REFUSED)
    const deed = chance.isIn(0.8) ? press : chance.pick(deeds)
    await deed?.()
    hurriedSteps -= 1
    await pass(chance.pick(hurriedSteps > 0 ? [20, 500] : [20, 500, 3000, 100_000]) ?? 0)
    await awaitBuyer()
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
    isStuck ||= walk.top().isStuck?.() === true
    // `seen` takes in payments of every state, so a payment is added to `openWallets` once at
    // most, and one that `choose` has dropped doesn't come back.
    for (const { paymentId, state } of await readPayments()) {
      if (state === 'pending' && !seen.has(paymentId)) openWallets.push(paymentId)
      seen.add(paymentId)
    }
  }

  // With a good network everybody gets what they wanted.
  hurryAnswers()
  await phone.call('/dev/finance', { unpaidPromotions: 'reserved' })
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'after', wallets: 'all' })
  await pass(200_000)
  linger(phone.pose, chance)
  if (!isContent(buyer)) walk.restart()
  const readPaid = async () => (await readPayments()).filter(({ captured }) => captured)
  /** A buyer who has paid is told so without another press. */
  let isLed = true
  for (let step = 0; step < 20 && !isContent(buyer); step += 1) {
    await pass(3000)
    // Read before the press, which may change what the page sells.
    const isBuying = walk.top().sells()
    void walk.top().presses()[0]?.()
    await pass(stayMs(phone.pose) + 10_000)
    // Fails when a sale was pressed and the money is there, but the buyer hasn't read it. With 2
    // wishes, 1 told and 2 paid it turns false; with 1 paid the buyer simply has to go on.
    isLed &&= !isBuying || isContent(buyer) || (await readPaid()).length < buyer.wishes
  }
  const paid = await readPaid()
  // `paid` counts payments and `paidOrders` the orders behind them: an order captured twice gives
  // 2 and 1. Taken before the pages close, so that nothing after it changes the result.
  const end = {
    seed,
    isForeign,
    isLed,
    isStale,
    isStuck,
    wishes: buyer.wishes,
    told: buyer.told.size,
    paid: paid.length,
    paidOrders: new Set(paid.map(({ payableId }) => payableId)).size,
  }
  walk.restart()
  walk.close()
  // Lets timers that outlive the pages run out before the next seed opens its own phone.
  await pass(100_000)
  phone.close()
  return end
}

it('takes money once for each wish to promote a work and tells so, whatever its buyers do', async () => {
  const ends: Awaited<ReturnType<typeof promoteAtRandom>>[] = []
  // One after another, because all walks share the same fake clock and page host.
  for (const seed of seedsOr([1, 8, 32, 52, 54, 76, 79, 895179])) ends.push(await promoteAtRandom(seed))
  const isRight = ({ wishes, told, paid, paidOrders }: (typeof ends)[number]): boolean =>
    told === wishes && paid === wishes && paidOrders === wishes
  // Failed ends are compared whole, so the report shows the seed to repeat and which rule was
  // broken.
  expect(ends.filter((end) => end.isForeign || !end.isLed || end.isStale || end.isStuck || !isRight(end))).toEqual([])
})
