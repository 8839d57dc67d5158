import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { noteProductionTold } from './production-told'
import { useProductionPurchase } from './purchase/use-production-purchase'

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const LOSSES = ['drop-answer', 'drop-request'] as const
const OWN = 'heqingshan'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

type BuyerPhone = Awaited<ReturnType<typeof openBuyerPhone>>

/** The purchase page, and the pages that it leads to: those of an order tell how it stands. */
function openShop(phone: BuyerPhone, chance: Chance) {
  /** Orders whose own page has told that they are paid. */
  const told = new Set<string>()
  let page = open()
  let shownOrder = ''

  function open() {
    const shown = openPageSetup(useProductionPurchase, { sourceVersionId: 'told-sewing-machine-v1' })
    shown.followApp()
    return shown
  }
  async function readOrder(): Promise<void> {
    const { state } = await phone.call(`/api/v1/production-orders/${shownOrder}/reconcile`, {})
    if (state === 'awaiting_payment' || state === undefined) return
    await noteProductionTold(shownOrder)
    if (state !== 'cancelled') told.add(shownOrder)
  }

  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    const url = call.kind === 'back' ? '' : call.url
    shownOrder = /(?:orderId|[?&]id)=([^&]+)/.exec(url)?.[1] ?? ''
    if (shownOrder) page.hide()
    return { ok: true }
  })

  return {
    told,
    page: () => page,
    isAtOrder: () => shownOrder !== '',
    restart(): void {
      closePageSetups()
      shownOrder = ''
      page = open()
    },
    /** Looks at the order that the page has led to, pays or cancels it there, and goes back. */
    async visitOrder(): Promise<void> {
      if (!shownOrder) return
      await readOrder()
      const isOpen = !told.has(shownOrder)
      if (isOpen && chance.isIn(0.5)) {
        await phone.call(`/api/v1/production-orders/${shownOrder}/cancel`, {
          reason: 'buyer_cancelled',
          expectedState: 'awaiting_payment',
        })
      }
      shownOrder = ''
      page.show()
      await pass(500)
    },
    /** Whatever is offered: the likeliest first. */
    presses(): (() => unknown)[] {
      const { view, ways } = page.result
      const { canPay, pendingOrder, loading, orderId, errorMessage, canRetry, quote, selectionLocked } = view.value
      if (loading) return []
      const packageId = chance.pick(quote?.packages ?? [])?.id ?? ''
      return [
        ...(canPay ? [ways.submit, ways.submit, ways.submit] : []),
        ...(pendingOrder || (orderId && errorMessage) ? [ways.inspectOrder] : []),
        ...(canRetry ? [ways.retry] : []),
        ...(selectionLocked ? [] : [() => ways.select(packageId), () => ways.updatePaymentMethod('wechat')]),
      ]
    },
  }
}

/** Presses anything, leaves at any moment and loses a third of all calls, until an order's page says that it is paid. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone(OWN)
  await phone.call('/dev/finance', { funding: 'multi' })
  const shop = openShop(phone, chance)
  await pass(100)

  async function leave(): Promise<void> {
    shop.page().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    shop.page().show()
  }
  let isForeign = false
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    const { orderId, quote } = shop.page().result.view.value
    isForeign ||= Boolean(orderId) || quote !== null
    await phone.signInAs(OWN)
    await pass(100)
  }
  /** In a wallet that was left open. */
  async function payLater(): Promise<void> {
    const open = (await phone.readBooks()).payments.filter(({ state }) => state === 'pending')
    const { paymentId } = chance.pick(open) ?? {}
    if (paymentId) await phone.call('/dev/payments', { paymentId, isPaid: true })
  }
  const restart = async (): Promise<void> => shop.restart()
  /** Nobody waits for what it leads to. */
  async function press(): Promise<void> {
    void chance.pick(shop.presses())?.()
  }

  for (let step = 0; step < 30 && shop.told.size === 0; step += 1) {
    phone.pose.wallet = chance.pick(['pays', 'pays', 'cancels', 'fails', 'leaves']) ?? 'pays'
    phone.pose.walletAnswer = chance.pick(['after', 'before', 'late', 'never'] as const) ?? 'after'
    const does = chance.pick(LOSSES) ?? 'drop-answer'
    const path =
      chance.pick(['/api/v1/production-*', '/api/v1/production-*', '/api/v1/creator/*', '/api/v1/finance/*']) ?? ''
    if (chance.isIn(0.35)) await phone.fail({ path, does, times: 1 })
    const deed = chance.isIn(0.7) ? press : chance.pick([leave, lendPhone, payLater, restart, restart])
    await deed?.()
    await pass(chance.pick([20, 500, 3000, 100_000]) ?? 0)
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
    // Now and then the app is killed before the page of the order says anything.
    if (shop.isAtOrder() && chance.isIn(0.3)) shop.restart()
    await shop.visitOrder()
  }

  // With a good network everybody gets what they wanted.
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'after' })
  await pass(100_000)
  await shop.visitOrder()
  if (shop.told.size === 0) shop.restart()
  /** Whoever has paid reads it without another press. */
  let isLed = true
  for (let step = 0; step < 20 && shop.told.size === 0; step += 1) {
    await pass(3000)
    const isBuying = shop.page().result.view.value.canPay
    void shop.presses()[0]?.()
    await pass(10_000)
    isLed &&= !isBuying || shop.isAtOrder()
    await shop.visitOrder()
  }
  const { payments, productions } = await phone.readBooks()
  const end = {
    seed,
    isForeign,
    isLed,
    isTold: shop.told.size === 1,
    paid: payments.filter(({ captured }) => captured).length,
    open: productions.filter(({ state }) => state === 'awaiting_payment').length,
  }
  closePageSetups()
  await pass(100_000)
  phone.close()
  return end
}

it('has a story filmed once and tells so, whatever its author does', async () => {
  const ends = []
  for (const seed of seedsOr([1, 2, 3, 4, 5, 8, 13, 21, 34, 55, 89])) ends.push(await buyAtRandom(seed))
  expect(ends.filter((end) => !end.isTold || !end.isLed || end.isForeign || end.paid !== 1 || end.open > 0)).toEqual([])
})
