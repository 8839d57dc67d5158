/*
 * Plays whole purchases on a posed phone with fake time, and checks that a slow buyer still learns
 * that they have paid. A sale opens its page, presses pay and returns a function that reads what
 * the buyer sees later. The test then lets time pass and calls it. Further tests look at the order
 * before paying, go back from an order page, and let the server refuse to reconcile. Navigation is
 * recorded, not carried out, so a following page is set up by hand from the recorded address.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import type { PosedSystem } from '../../../dev/posed-phone/pose'
import { openBuyerPhone } from '../../../tests/support/buyer-phone'
import { stayMs } from '../../../tests/support/lingering-buyer'
import { openPageSetup } from '../../../tests/support/page-setup'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { useProductionOrder } from './orders/production/use-production-order'
import { useProductionOutcome } from './orders/production/use-production-outcome'
import { useHotPromoOrder } from './orders/use-hot-promo-order'
import { usePointsOutcome } from './points/outcome/use-points-outcome'
import { usePointsPurchase } from './points/purchase/use-points-purchase'
import { usePromoSupport } from './promo-support/use-promo-support'
import { useSponsorshipOrder } from './orders/sponsorships/use-sponsorship-order'
import { useStorePurchase } from './points/purchase/use-store-purchase'
import { useProductionPurchase } from './production/purchase/use-production-purchase'
import { useHotPromo } from './promotion/use-hot-promo'

type Phone = Awaited<ReturnType<typeof openBuyerPhone>>
let phone: Phone
let opened: string[]
/**
 * The async form also lets promises settle between timers, which the requests and waits of a
 * purchase need.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  messages.setDrawn(true)
  opened = []
  // Addresses are noted in order, so the last one is where the buyer ended up. Going back has no
  // address. The ok answer makes the pages believe that the next page has opened.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return { ok: true }
  })
})
afterEach(() => phone.finish())

/** A page that is hidden whenever another app covers it. */
async function show<Result>(setup: () => Result, query: Record<string, string> = {}): Promise<Result> {
  const page = openPageSetup(setup, query)
  page.followApp()
  // Time for the page's first requests, since a sale can't be paid before its offer is known.
  await pass(200)
  return page.result
}

/**
 * A sale without systems runs on all three. The text in paid is compared with what the returned
 * reader gives at the end: an address, a heading or a state, depending on the page.
 */
interface Sale {
  name: string
  as: string
  /** Where it can be paid in a wallet. */
  systems?: readonly PosedSystem[]
  /** Opens the sale, presses "pay", and gives what its buyer reads later on. */
  pay(): Promise<() => string | undefined>
  paid: string
}
const SALES: readonly Sale[] = [
  {
    name: 'a production',
    as: 'heqingshan',
    paid: '/pages/me/pro-production-success',
    async pay() {
      const { ways } = await show(useProductionPurchase, { sourceVersionId: 'told-sewing-machine-v1' })
      void ways.submit()
      // The query is cut off, as it carries the id of an order made during the test.
      return () => opened.at(-1)?.split('?')[0]
    },
  },
  {
    name: "a production on its order's page",
    as: 'linwan',
    paid: '已付款',
    async pay() {
      const { ways, view, wallets } = await show(useProductionOrder, { id: 'production-awaiting' })
      void ways.pay()
      // The payment needs a moment to get as far as asking for a wallet before one can be
      // confirmed.
      await pass(200)
      wallets.confirm()
      return () => view.value.item?.status
    },
  },
  {
    name: 'points',
    as: 'chenmo',
    systems: ['android', 'harmony'],
    paid: '积分已到账',
    async pay() {
      const sale = await show(usePointsPurchase)
      void sale.pay()
      // The sale itself leads to the outcome page. Its query names the purchase, so that page
      // can't be set up before an address has been recorded.
      while (opened.length === 0) await pass(500)
      const { view } = await show(usePointsOutcome, parseQuery(opened[0]?.split('?')[1]))
      return () => view.value.heading
    },
  },
  {
    name: 'a promotion',
    as: 'linwan',
    systems: ['android'],
    paid: '/pages/me/hot-promo-order-detail',
    async pay() {
      // The tests choose "multi" before they call this, so the promotion's own funding has to be
      // set here, before its page reads what can be paid.
      await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
      const sale = await show(useHotPromo, { releaseId: 'drama-umbrella' })
      void sale.pay()
      return () => opened.at(-1)?.split('?')[0]
    },
  },
  {
    name: 'a sponsorship',
    as: 'xiaoman',
    paid: 'paid',
    async pay() {
      // Cast because only the two fields that this sale needs are filled in.
      const card = { contentKind: 'promo_video', releaseId: 'promo-lamps' } as PublicContentCard
      const support = await show(() =>
        usePromoSupport(
          () => card.releaseId,
          () => true,
        ),
      )
      support.open('sponsor', card)
      await pass(200)
      // The amount is confirmed before paying, after the opened panel has had 200 ms to load.
      support.confirmAmount()
      void support.pay()
      return () => support.sponsorOrder.value?.state ?? undefined
    },
  },
  {
    name: "a sponsorship on its order's page",
    as: 'linwan',
    paid: 'paid',
    async pay() {
      const { order, resume } = await show(useSponsorshipOrder, { id: 'sponsorship-pending' })
      resume()
      return () => order.value?.state ?? undefined
    },
  },
  {
    name: "points in an iPhone's store",
    as: 'chenmo',
    systems: ['ios'],
    paid: '/pages/me/points-success',
    async pay() {
      const sale = await show(useStorePurchase)
      sale.submit()
      return () => opened.at(-1)?.split('?')[0]
    },
  },
]
const ANY_SYSTEM: readonly PosedSystem[] = ['android', 'ios', 'harmony']
const STAYS = [
  { walletLooks: 0, walletSeconds: 200 },
  { walletLooks: 1, walletSeconds: 3 },
  { walletLooks: 1, walletSeconds: 60 },
  { walletLooks: 2, walletSeconds: 200 },
]
/**
 * One case for each sale, system and stay. Points, with two systems and four stays, make 8. The
 * stay is also kept as text, for the test's name.
 */
const CASES = SALES.flatMap((sale) =>
  (sale.systems ?? ANY_SYSTEM).flatMap((system) =>
    STAYS.map((stay) => ({ ...sale, system, stay, away: JSON.stringify(stay) })),
  ),
)

it.each(CASES)(
  'tells whoever takes their time that it is paid: $name, $system, $away',
  async ({ as, system, stay, pay, paid }) => {
    phone = await openBuyerPhone(as)
    // Posed before the sale opens. Wallet and store are set to "never" answer, so the page has to
    // find out about the payment in another way.
    Object.assign(phone.pose, { ...stay, system, walletAnswer: 'never', store: 'buys', storeAnswer: 'never' })
    await phone.call('/dev/finance', { funding: 'multi' })
    const read = await pay()
    // Five seconds beyond the buyer's stay, in which the page has to catch up without another
    // press.
    await pass(stayMs(stay) + 5000)
    expect(read()).toBe(paid)
  },
)

/**
 * Unlike a Sale, this splits buying from reading: buy() hands back the way to the order, and
 * look() sets up the order's page from the address that this way has led to.
 */
interface Look {
  name: string
  as: string
  /** Opens the sale, and presses "pay". The result opens the order. */
  buy(): Promise<() => unknown>
  /** Opens the order's page, and gives what it says later on. */
  look(query: Record<string, string>): Promise<() => string | undefined>
  paid: string
}
const LOOKS: readonly Look[] = [
  {
    name: 'a production',
    as: 'heqingshan',
    paid: 'success',
    async buy() {
      const { ways } = await show(useProductionPurchase, { sourceVersionId: 'told-sewing-machine-v1' })
      void ways.submit()
      // Handed back uncalled, because the order can be opened only once it is known.
      return ways.inspectOrder
    },
    async look(query) {
      const { view } = await show(useProductionOutcome, query)
      return () => view.value.kind
    },
  },
  {
    name: 'a promotion',
    as: 'linwan',
    paid: 'paid',
    async buy() {
      await phone.call('/dev/finance', { funding: 'alipay_sandbox' })
      const sale = await show(useHotPromo, { releaseId: 'drama-umbrella' })
      void sale.pay()
      return sale.inspectOrder
    },
    async look(query) {
      const { order } = await show(useHotPromoOrder, query)
      return () => order.value?.status
    },
  },
]
it.each(LOOKS)(
  'tells whoever looks at the order before they pay that it is paid: $name',
  async ({ as, buy, look, paid }) => {
    phone = await openBuyerPhone(as)
    await phone.call('/dev/finance', { funding: 'multi' })
    phone.pose.wallet = 'leaves'
    const openOrder = await buy()
    // The promotion's inspectOrder does nothing while paying or without an order id, so the first
    // attempt has to end before the order is opened.
    await pass(5000)
    void openOrder()
    await pass(100)
    // The order page gets the query that the sale really sent, which also proves that the right id
    // was passed on.
    const read = await look(parseQuery(opened.at(-1)?.split('?')[1]))
    // Without this check the test would pass for a page that claims payment from the start.
    expect(read()).not.toBe(paid)
    const { payments } = (await phone.call('/dev/finance')) as { payments: { paymentId: string; state: string }[] }
    // The newest payment still pending is the one that this purchase has left open.
    const open = payments.filter(({ state }) => state === 'pending').at(-1)
    await phone.call('/dev/payments', { paymentId: open?.paymentId, isPaid: true })
    // Nobody touches the page in this half minute, so it has to learn of the payment by itself.
    await pass(30_000)
    expect(read()).toBe(paid)
  },
)

it.each([
  ['a promotion that is paid', 'promotion-completed', true],
  ['a promotion that waits for its payment', 'promotion-waiting', false],
])('knows whether the way back from %s leads past its sale', async (_name, id, isPast) => {
  phone = await openBuyerPhone('linwan')
  const page = openPageSetup(useHotPromoOrder, { id })
  await pass(200)
  // The stack from below: the buyer's works, the sale, then the order. Two steps back therefore
  // skip the sale and land on the works.
  const below = ['pages/me/my-dramas', 'pages/biz/hot-promo'].map((route) => ({ ...page.record, route }))
  vi.spyOn(pageNavigator, 'stack').mockReturnValue([...below, page.record] as never)
  // Spying on a method that is already mocked gives the same mock back, so the answer set in
  // beforeEach still holds.
  const back = vi.spyOn(pageNavigator, 'run')
  // takesBack() is the act under test as well as a value, so it has to run before the recorded
  // calls are compared.
  expect([page.result.order.value?.id, page.takesBack()]).toEqual([id, isPast])
  expect(back.mock.calls).toEqual(isPast ? [[{ kind: 'back', count: 2, origin: 'code' }]] : [])
})

const SALES_IN_WALLETS = SALES.filter(({ name }) => !name.includes('iPhone'))
// Three statuses for each of the six sales outside the iPhone's store, 18 cases in all.
it.each([409, 429, 503].flatMap((status) => SALES_IN_WALLETS.map((sale) => ({ ...sale, status }))))(
  'tells that it is paid also where the server doesn’t ask the wallet: $name, $status',
  async ({ as, pay, paid, status }) => {
    phone = await openBuyerPhone(as)
    Object.assign(phone.pose, { system: 'android', walletSeconds: 10 })
    await phone.call('/dev/finance', { funding: 'multi' })
    // Not awaited yet, so that the refusals can be set up while the purchase is under way.
    const paying = pay()
    // One second is enough for the page to open and pay to be pressed, but well short of the ten
    // that the wallet takes. The refusals are thus in place before the buyer returns.
    await pass(1000)
    // All four kinds of order are refused, so a case needn't say which one it makes.
    for (const orders of ['production-orders', 'promotion-orders', 'point-orders', 'promo-sponsorships'])
      await phone.fail({ path: `/api/v1/${orders}/*/reconcile`, does: 'refuse', status })
    const read = await paying
    await pass(60_000)
    expect(read()).toBe(paid)
  },
)
