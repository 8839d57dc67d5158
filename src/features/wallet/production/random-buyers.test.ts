/*
 * Sends simulated buyers through the story, sale, receipt and order pages with random presses,
 * pauses and lost calls, and checks that each has paid once and was told so. Every page is wrapped
 * in the same shape, which gives its possible presses and says whether it sells or shows something
 * private. Forty disturbed steps are followed by a calm phase that must lead to the goal. The seed
 * drives the choices and is part of the result, so a failing walk can be repeated.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useCreatorProduction } from '@/features/consume/novel-detail/use-creator-production'
import { productionPurchaseUrl } from '@/features/create/works/production-source'
import { parseQuery } from '@/lib/query'
import { openPage, pressBack } from '@/platform/page-host'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { awaitBuyer, linger, stayMs, visitAnyhow } from '../../../../tests/support/lingering-buyer'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { readLine } from '../../../../tests/support/reader'
import { slowAnswers } from '../../../../tests/support/slow-answers'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../tests/support/walked-pages'
import { useProductionOrder } from '../orders/production/use-production-order'
import { useProductionOutcome } from '../orders/production/use-production-outcome'
import { useProductionPurchase } from './purchase/use-production-purchase'

/**
 * Moves the fake clock and lets promises settle between the timers, so that answers and page
 * updates get their turn.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const OWN = 'heqingshan'
const VERSION = 'told-sewing-machine-v1'
/**
 * The states of an order in which its page tells the buyer that the payment has arrived.
 */
const FILMED = ['paid', 'accepted', 'in_production', 'delivered']

beforeEach(() => {
  vi.useFakeTimers()
  messages.setDrawn(true)
})
afterEach(() => {
  messages.setDrawn(false)
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const sellsNothing = () => false

/** The story's own page. Lists lead to the same sale. */
function showStory(): WalkedPage {
  const { result, ...page } = openPageSetup(() =>
    useCreatorProduction(
      () => ({ assetId: 'told-sewing-machine', productionVersionId: VERSION }),
      () => true,
      () => true,
    ),
  )
  // The order matters on each page: the random phase picks any entry, but the calm phase at the
  // end presses the first one. Here that opens the sale.
  const presses = () => [
    () => openPage(productionPurchaseUrl(VERSION) ?? ''),
    result.open,
    () => result.button.value.hasFailed && result.check(),
  ]
  return { ...page, presses, sells: sellsNothing, isPrivate: () => false }
}

function showSale(query: Record<string, string>, chance: Chance): WalkedPage {
  const { result, ...page } = openPageSetup(useProductionPurchase, query)
  const { view, ways } = result
  return {
    ...page,
    sells: () => view.value.canPay,
    isPrivate: () => Boolean(view.value.orderId) || view.value.quote !== null,
    presses() {
      const { canPay, pendingOrder, loading, orderId, errorMessage, canRetry, quote, selectionLocked } = view.value
      // A loading page can only be left, so a walk doesn't press what isn't drawn yet.
      if (loading) return [ways.back]
      const packageId = chance.pick(quote?.packages ?? [])?.id ?? ''
      // Submitting stands three times to make it likelier. On an unlocked page that can pay and
      // has nothing else to offer, it fills three of the six entries.
      return [
        ...(canPay ? [ways.submit, ways.submit, ways.submit] : []),
        ...(pendingOrder || (orderId && errorMessage) ? [ways.inspectOrder] : []),
        ...(canRetry ? [ways.retry] : []),
        ...(selectionLocked ? [] : [() => ways.select(packageId), () => ways.updatePaymentMethod('wechat')]),
        ways.back,
      ]
    },
  }
}

function showReceipt(query: Record<string, string>, tell: () => void): WalkedPage {
  const { result, ...page } = openPageSetup(() => {
    const outcome = useProductionOutcome()
    // An empty line stands for nothing to be told, so `tell` waits for the success view.
    readLine(() => (outcome.view.value.kind === 'success' ? 'paid' : ''), tell)
    return outcome
  }, query)
  const isPrivate = () => result.view.value.facts.length > 0
  return { ...page, presses: () => [result.openOrder, result.back], sells: sellsNothing, isPrivate }
}

function showOrder(query: Record<string, string>, tell: () => void): WalkedPage {
  const { result, ...page } = openPageSetup(() => {
    const order = useProductionOrder()
    const state = () => order.view.value.item?.production.state ?? ''
    readLine(() => (FILMED.includes(state()) ? state() : ''), tell)
    return order
  }, query)
  const { view, ways, wallets } = result
  return {
    ...page,
    sells: sellsNothing,
    isPrivate: () => view.value.item !== null,
    presses() {
      // An open choice of wallets covers the page, so nothing beneath it can be pressed.
      if (wallets.state.methods.length > 0) return [wallets.confirm, wallets.close]
      const { item, actionNeedsRead } = view.value
      // Without an item, or when an action asks for a new read, refreshing comes first and thereby
      // also leads the calm phase on.
      if (!item || actionNeedsRead) return [ways.refresh, pressBack]
      return item.production.canCancelPending ? [ways.pay, ways.cancel, pressBack] : [pressBack]
    },
  }
}

/** The pages as their buyer walks through them, from the story's own page on. */
function openShop(chance: Chance) {
  // Kept outside the pages and never set back, so that what one page has told survives a restart.
  let isTold = false
  const tell = (): void => void (isTold = true)
  const walk = walkPages({
    start: showStory,
    pageFor(url) {
      const query = parseQuery(url.split('?')[1])
      if (url.includes('pro-production-purchase')) return showSale(query, chance)
      if (url.includes('pro-production-success')) return showReceipt(query, tell)
      return url.includes('production-order-detail') ? showOrder(query, tell) : null
    },
  })
  return {
    ...walk,
    isTold: () => isTold,
    /** As after a kill. Some come back by a link. */
    restart: () => walk.restart(chance.isIn(0.5) ? () => showSale({ sourceVersionId: VERSION }, chance) : showStory),
  }
}

/**
 * Production calls fill two of the four entries, since losing one of them touches the order
 * itself.
 */
const SPOILT = ['production-*', 'production-*', 'creator/*', 'finance/*'].map((path) => ({ path: `/api/v1/${path}` }))

function answerQuestion(chance: Chance): void {
  // Without an open question nothing happens.
  messages.state.modals[0]?.answer(chance.isIn(0.7) ? 'confirmed' : 'cancelled')
}

/** Presses anything, leaves at any moment and loses many calls, also after a page has said that it is paid. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone(OWN)
  // Odd seeds walk on Android and even ones on iOS: 3 gives 'android', 8 gives 'ios'.
  phone.pose.system = seed % 2 ? 'android' : 'ios'
  await phone.call('/dev/finance', { funding: 'multi' })
  const hurryAnswers = slowAnswers(chance)
  const shop = openShop(chance)
  await pass(100)

  async function leave(): Promise<void> {
    shop.top().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    shop.top().show()
  }
  let isForeign = false
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    // The other account is still signed in here, and the page has had 500 ms to forget its owner.
    // One sighting of private content is enough and is kept to the end.
    isForeign ||= shop.top().isPrivate()
    await phone.signInAs(OWN)
    await pass(100)
  }
  /** In a wallet that was left open. */
  async function payLater(): Promise<void> {
    const open = (await phone.readBooks()).payments.filter(({ state }) => state === 'pending')
    // When no payment is pending, there is no id and nothing is paid.
    const { paymentId } = chance.pick(open) ?? {}
    if (paymentId) await phone.call('/dev/payments', { paymentId, isPaid: true })
  }
  /** Some want to buy at once. */
  async function restart(): Promise<void> {
    shop.restart()
    // The step that restarts already takes one off, so the counter reads 4, 3, 2, 1 when the waits
    // are picked: this step and the next three are short.
    hurriedSteps = 5
  }
  let hurriedSteps = 0
  /** Nobody waits for what it leads to. */
  async function press(): Promise<void> {
    // A question lies over the page and is answered before anything else is pressed.
    if (messages.state.modals.length > 0) answerQuestion(chance)
    else void chance.pick(shop.top().presses())?.()
  }

  for (let step = 0; step < 40; step += 1) {
    visitAnyhow(phone.pose, chance)
    if (chance.isIn(0.4)) await spoilCall(phone, chance, SPOILT)
    if (chance.isIn(0.1)) await refuseForGood(phone, chance, [{ path: '/api/v1/production-orders' }])
    // For a while the provider neither answers nor sends word of what was paid.
    await phone.call('/dev/finance', { isProviderSilent: step >= 10 && step < 20 })
    // One step in five does something other than pressing. Restarting stands twice among five
    // deeds, which makes about 0.2 × 2/5, or 8 % of the steps.
    const deed = chance.isIn(0.8) ? press : chance.pick([leave, lendPhone, payLater, restart, restart])
    await deed?.()
    hurriedSteps -= 1
    await pass(chance.pick(hurriedSteps > 0 ? [20, 500] : [20, 500, 3000, 100_000]) ?? 0)
    await awaitBuyer()
    // Faults that no call has met are removed, so they don't pile up in later steps.
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  }

  // With a good network everybody gets what they wanted.
  hurryAnswers()
  // Questions left from the random phase are declined, so none of them covers the page in the calm
  // one.
  for (const question of messages.state.modals) question.answer('cancelled')
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'after', wallets: 'all' })
  await pass(200_000)
  linger(phone.pose, chance)
  // Whoever has already been told isn't sent round again, which could only start another purchase.
  if (!shop.isTold()) shop.restart()
  const countPaid = async () => (await phone.readBooks()).payments.filter(({ captured }) => captured).length
  /** A buyer who has paid is told so without another press. */
  let isLed = true
  for (let step = 0; step < 20 && !shop.isTold(); step += 1) {
    await pass(3000)
    // Asked before the press, which may lead to another page.
    const isBuying = shop.top().sells()
    void shop.top().presses()[0]?.()
    await pass(1000)
    messages.state.modals[0]?.answer('confirmed')
    await pass(stayMs(phone.pose) + 10_000)
    // Turns false for good when a sale page could still sell, the money has been captured and the
    // buyer hasn't been told in this round. Rounds that began on another page don't count.
    isLed &&= !isBuying || shop.isTold() || (await countPaid()) === 0
  }
  const { productions } = await phone.readBooks()
  const end = {
    seed,
    isForeign,
    isLed,
    isTold: shop.isTold(),
    paid: await countPaid(),
    open: productions.filter(({ state }) => state === 'awaiting_payment').length,
  }
  // The pages close first and the clock runs on for 100 seconds, so that late timers and calls end
  // while the phone still answers.
  closePageSetups()
  shop.close()
  await pass(100_000)
  phone.close()
  return end
}

it('has a story filmed once and tells so, whatever its author does', async () => {
  const ends = []
  // The walks run one after another because they share the fake clock and the message state.
  for (const seed of seedsOr([1, 2, 3, 4, 5, 8, 13, 21, 34, 55, 89])) ends.push(await buyAtRandom(seed))
  // Comparing the failed walks with an empty list makes the report show their seeds and what went
  // wrong.
  expect(ends.filter((end) => !end.isTold || !end.isLed || end.isForeign || end.paid !== 1 || end.open > 0)).toEqual([])
})
