/*
 * Walks a buyer at random through the promo sheet and the order page, while calls get lost or
 * refused, wallets misbehave and accounts change. `waysOn` lists what can be pressed in the
 * present state, `openFeed` joins both pages into one walk, and `sponsor` presses until a page
 * says that the order is paid or 40 steps are over. The test then gives the buyer good conditions
 * and checks that money was taken once and that they were told. Chance comes from a seed, so a
 * failing walk can be repeated.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { parseQuery } from '@/lib/query'
import { openPage, pressBack } from '@/platform/page-host'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { awaitBuyer, linger, stayMs, visitAnyhow } from '../../../../tests/support/lingering-buyer'
import { openPageSetup } from '../../../../tests/support/page-setup'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../tests/support/walked-pages'
import { useSponsorshipOrder } from '../orders/sponsorships/use-sponsorship-order'
import { WALLET_PROVIDERS } from '../payments/wallets'
import { isSponsorshipOrderOpen } from './sponsorship-order'
import { usePromoSupport, type PromoSupport } from './use-promo-support'

const OWN = 'xiaoman'
const VIDEO = 'promo-lamps'
const ORDER = '/pages/me/sponsorship-order-detail'
const card = { contentKind: 'promo_video', releaseId: VIDEO } as PublicContentCard
const SPOILT = ['promo-support/*', 'promo-sponsorships/*', 'promo-sponsorships/*', 'finance/*'].map((path) => ({
  path: `/api/v1/${path}`,
}))
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

type Phone = Awaited<ReturnType<typeof openBuyerPhone>>
type Press = () => unknown

const watched = shallowRef<string | null>(VIDEO)
let phone: Phone | undefined

beforeEach(() => void vi.useFakeTimers())
// The wait lets calls and wallets that are still open run out on the fake clock, before the phone
// is closed.
afterEach(async () => {
  await pass(100_000)
  phone?.close()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/**
 * Gives a press and doesn't open anything yet, so it can be listed among the ways on.
 */
const openOrder =
  (id: string): Press =>
  () =>
    openPage(ORDER, { id })

/** The buttons of the sheet: the likeliest first. */
function waysOn({ panel, error, stage, sponsorOrder, busy, ...support }: PromoSupport, chance: Chance): Press[] {
  const { canPay, lockedSponsorAttempt, canResumePayment, sponsorship } = support
  if (!panel.value) return [() => support.open('sponsor', card)]
  if (busy.value) return [support.close]
  if (stage.value === 'amount') {
    const select = () => support.selectAmount(chance.pick(sponsorship.value?.amountsMinor ?? []) ?? 0)
    return error.value ? [support.retry] : [support.confirmAmount, support.confirmAmount, select]
  }
  if (stage.value === 'payment') {
    const select = () => support.selectProvider(chance.pick(WALLET_PROVIDERS) ?? 'alipay')
    // A locked attempt may be pressed on even when `canPay` is false, since it asks for an order
    // that may exist already.
    return canPay.value || lockedSponsorAttempt.value ? [support.pay, support.pay, select] : [select]
  }
  const order = sponsorOrder.value
  if (order?.state === 'failed') return [support.retry, support.close]
  // Reached by orders that have ended without failing, such as a paid one. Open orders fall
  // through to the checks below.
  if (order && !isSponsorshipOrderOpen(order)) return [openOrder(order.orderId), support.close]
  const resume = () => support.checkOrder(true)
  return canResumePayment.value ? [resume, () => support.checkOrder()] : [() => support.checkOrder()]
}

/** The feed with the sheet over a promo video, and the order's own page. */
function openFeed(chance: Chance) {
  // Replaced whenever the feed is set up, so after a restart it refers to the new sheet and not to
  // the stopped one.
  let support: PromoSupport | undefined
  const told: string[] = []
  function showFeed(): WalkedPage {
    watched.value = VIDEO
    const { result, ...page } = openPageSetup(() =>
      usePromoSupport(
        () => watched.value,
        () => true,
      ),
    )
    support = result
    return {
      ...page,
      presses: () => waysOn(result, chance),
      sells: () => result.stage.value === 'payment',
      isPrivate: () => result.panel.value !== null && result.sponsorOrder.value !== null,
    }
  }
  function showOrder(query: Record<string, string>): WalkedPage {
    const { result, ...page } = openPageSetup(useSponsorshipOrder, query)
    const { order, updating, canResume, load, check, resume } = result
    return {
      ...page,
      presses() {
        // Noted when the walk asks for presses: looking at a paid order on this page counts as
        // having been told.
        if (order.value?.state === 'paid') told.push(order.value.orderId)
        if (!order.value) return [load, pressBack]
        if (updating.value || !isSponsorshipOrderOpen(order.value)) return [pressBack]
        return canResume.value ? [resume, check, pressBack] : [check, pressBack]
      },
      sells: () => false,
      isPrivate: () => order.value !== null,
    }
  }
  const walk = walkPages({
    start: showFeed,
    // Other addresses get null, as the walk knows no page for them.
    pageFor: (url) => (url.startsWith(ORDER) ? showOrder(parseQuery(url.split('?')[1])) : null),
  })
  return {
    ...walk,
    support: () => support,
    isTold: () => (support?.panel.value && support.sponsorOrder.value?.state === 'paid') || told.length > 0,
  }
}

/** Somebody who wants to sponsor a story once, and presses anything until a page has told them that it worked. */
async function sponsor(buyer: Phone, chance: Chance) {
  const feed = openFeed(chance)
  const readPayments = () => buyer.readPaymentsFor('sponsorship')
  let isForeign = false
  // Things that happen beside the buttons: closing, swiping away, restarting, time passing, paying
  // in the open wallet, visiting the order, and another person signing in.
  const detours: (() => Promise<unknown>)[] = [
    async () => feed.support()?.close(),
    async () => void (watched.value = null),
    async () => feed.restart(),
    () => buyer.call('/dev/finance', { skipSeconds: 900 }),
    // In a wallet that was left open.
    async () => {
      // There may be no payment yet, in which case this detour does nothing.
      const paymentId = (await readPayments()).at(-1)?.paymentId
      if (paymentId) await buyer.call('/dev/payments', { paymentId, isPaid: true })
    },
    // From the list of what they have given.
    async () => {
      const order = (await readPayments()).at(-1)
      if (order) await openOrder(order.payableId)()
    },
    async () => {
      await buyer.signInAs('chenmo')
      await pass(500)
      // Read while the other person is signed in, after 500 ms for the page to react. `||=` keeps
      // a single sighting for the rest of the walk.
      isForeign ||= feed.top().isPrivate()
      await buyer.signInAs(OWN)
    },
  ]
  for (let step = 0; step < 40 && !feed.isTold(); step += 1) {
    visitAnyhow(buyer.pose, chance)
    if (chance.isIn(0.4)) await spoilCall(buyer, chance, SPOILT)
    if (chance.isIn(0.2)) await refuseForGood(buyer, chance, [{ path: '/api/v1/promo-support/*' }])
    // A press isn't awaited, as it may need the clock that is moved two lines below. Roughly one
    // step in five takes a detour instead.
    if (chance.isIn(0.8)) void chance.pick(feed.top().presses())?.()
    else await chance.pick(detours)?.()
    // From a moment to longer than a wallet visit, so that the next step may interrupt a call or
    // find it finished.
    await pass(chance.pick([50, 2000, 100_000]) ?? 0)
    await awaitBuyer()
    // Brings back whoever swiped away, and the line below clears faults that were not used up, so
    // a step doesn't inherit them.
    watched.value = VIDEO
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  }
  return { feed, isForeign }
}

it.each(seedsOr(Array.from({ length: 30 }, (_, index) => index)))(
  'takes money once from a sponsor, and tells them so, whatever is pressed, lost and refused: %i',
  async (seed) => {
    const buyer = (phone = await openBuyerPhone(OWN))
    // Odd seeds walk on Android and even ones on iOS.
    buyer.pose.system = seed % 2 ? 'android' : 'ios'
    const chance = createChance(seed)
    const { feed, isForeign } = await sponsor(buyer, chance)

    // With a good network and some time it always comes to an end, also without a restart.
    await pass(100_000)
    await buyer.call('/dev/finance', { skipSeconds: 900 })
    Object.assign(buyer.pose, { wallet: 'pays', walletAnswer: 'after', wallets: 'all' })
    // Goes back to the feed from however deep the walk has ended.
    for (let page = 0; page < 5; page += 1) await pressBack()
    const support = feed.support()
    const countPaid = async () => (await buyer.readPaymentsFor('sponsorship')).filter(({ captured }) => captured).length
    /** Whoever has paid is told so without another press. */
    let isLed = true
    // Each visit tries everything regardless of the stage: confirming, paying and resuming.
    // Repeating that after the order is paid must not take money again.
    for (let visit = 0; visit < 4; visit += 1) {
      support?.close()
      support?.open('sponsor', card)
      await pass(100)
      support?.confirmAmount()
      linger(buyer.pose, chance)
      void support?.pay()
      void support?.checkOrder(true)
      await pass(stayMs(buyer.pose) + 5000)
      // With nothing captured there is nothing to tell. Once there is, this visit has to show it
      // as paid, and `&&=` keeps a miss from being made up for later.
      isLed &&= (await countPaid()) === 0 || support?.sponsorOrder.value?.state === 'paid'
    }
    feed.close()
    expect([support?.sponsorOrder.value?.state, support?.sponsoredByRelease.get(VIDEO)]).toEqual(['paid', true])
    // One captured payment, told on time, and no order seen by the other account.
    expect([await countPaid(), isLed, isForeign]).toEqual([1, true, false])
  },
)
