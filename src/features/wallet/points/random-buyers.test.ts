import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { parseQuery } from '@/lib/query'
import { openBuyerPhone, spoilOrderNote } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { usePointsOutcome } from './outcome/use-points-outcome'
import { usePointsPurchase } from './purchase/use-points-purchase'

const PAID = '积分已到账'
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface ShownPage {
  /** What is offered: the likeliest first. */
  presses(): (() => unknown)[]
  hide(): void
  show(): void
}

function showPurchase(query: Record<string, string>, chance: Chance): ShownPage {
  const { result, ...page } = openPageSetup(usePointsPurchase, query)
  const choose = (): void => result.select(chance.pick(result.offers.packages)?.id ?? '')
  const presses = () => (result.payment.isConfirming ? [result.pay] : [result.submit, result.submit, choose])
  return { ...page, presses }
}

function showOutcome(query: Record<string, string>, phone: BuyerPhone, read: (heading: string) => void): ShownPage {
  const { result, ...page } = openPageSetup(() => {
    const outcome = usePointsOutcome()
    watch(() => outcome.view.value.heading, read, { flush: 'sync' })
    return outcome
  }, query)
  const { view, actions, order } = result
  function press(button: 'primary' | 'secondary'): unknown {
    const step = view.value[button]?.step
    if (step === 'refresh') return result.refresh()
    if (step === 'cancel') return actions.ask()
    if (step === 'resume') return actions.resume()
    const failedId = order.value?.state === 'failed' ? order.value.orderId : ''
    return phone.opened.push(`/pages/me/points-buy?retryOrderId=${step === 'buy' ? failedId : ''}`)
  }
  return {
    ...page,
    presses: () => (actions.isAsking.value ? [actions.cancel] : [() => press('secondary'), () => press('primary')]),
  }
}

type BuyerPhone = Awaited<ReturnType<typeof openBuyerPhone>>

/** The pages as their buyer walks through them. */
function openShop(phone: BuyerPhone, chance: Chance) {
  let page = showPurchase({}, chance)
  let seen = phone.opened.length
  let isTold = false
  const shop = {
    page: () => page,
    /** Somebody has read that the points are there. */
    isTold: () => isTold,
    /** As after a kill. */
    restart(query: Record<string, string> = {}): void {
      closePageSetups()
      seen = phone.opened.length
      page = showPurchase(query, chance)
    },
    /** Goes where the page has led to. */
    follow(): void {
      const url = phone.opened
        .slice(seen)
        .filter((one) => /points-(buy|success)/.test(one))
        .at(-1)
      seen = phone.opened.length
      if (!url) return
      const query = parseQuery(url.split('?')[1])
      if (url.includes('points-buy')) return shop.restart(query)
      closePageSetups()
      page = showOutcome(query, phone, (heading) => (isTold ||= heading === PAID))
    },
  }
  return shop
}

const LOSSES = ['drop-answer', 'drop-request'] as const

/** Presses anything, leaves at any moment and loses a third of all calls, until a page says that the points are there. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone()
  const shop = openShop(phone, chance)
  await pass(50)
  const { isTold } = shop

  let isForeign = false

  async function leave(): Promise<void> {
    shop.page().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    shop.page().show()
  }
  async function lendPhone(): Promise<void> {
    const wasTold = isTold()
    await phone.signInAs('xiaoman')
    await pass(500)
    isForeign ||= isTold() !== wasTold
    await phone.signInAs('chenmo')
  }
  /** In a wallet that was left open. */
  async function payLater(): Promise<void> {
    const open = (await phone.readBooks()).payments.filter(({ state }) => state === 'pending')
    const { paymentId } = chance.pick(open) ?? {}
    if (paymentId) await phone.call('/dev/payments', { paymentId, isPaid: true })
  }
  const press = (): unknown => chance.pick(shop.page().presses())?.()

  const restart = (): void => shop.restart()

  for (let step = 0; step < 30 && !isTold(); step += 1) {
    phone.pose.wallet = chance.pick(['pays', 'pays', 'cancels', 'fails', 'leaves']) ?? 'pays'
    phone.pose.walletAnswer = chance.pick(['after', 'before', 'late', 'never'] as const) ?? 'after'
    const does = chance.pick(LOSSES) ?? 'drop-answer'
    if (chance.isIn(0.35)) await phone.fail({ path: '/api/v1/point-orders*', method: 'POST', does, times: 1 })
    const deed = chance.isIn(0.7) ? press : chance.pick([leave, lendPhone, payLater, restart, restart, spoilOrderNote])
    void deed?.()
    await pass(chance.pick([20, 500, 3000, 100_000]) ?? 0)
    shop.follow()
    await pass(50)
  }

  // With a good network and a day later everybody gets what they wanted.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  await pass(100_000)
  await phone.call('/dev/finance', { skipSeconds: 86_400 })
  Object.assign(phone.pose, { wallet: 'pays', walletAnswer: 'after' })
  if (!isTold()) shop.restart()
  for (let press = 0; press < 20 && !isTold(); press += 1) {
    await pass(3000)
    shop.page().presses()[0]?.()
    await pass(10_000)
    shop.follow()
    await pass(100)
  }
  const { payments } = await phone.readBooks()
  const end = { seed, isForeign, isTold: isTold(), paid: payments.filter(({ captured }) => captured).length }
  closePageSetups()
  await pass(100_000)
  phone.close()
  return end
}

it('takes money once and tells so, whatever its buyers do', async () => {
  const ends = []
  for (const seed of seedsOr([1, 2, 3, 5, 8, 13, 34, 57, 101, 104, 125, 127, 134, 154]))
    ends.push(await buyAtRandom(seed))
  expect(ends.filter(({ isTold, isForeign, paid }) => !isTold || isForeign || paid !== 1)).toEqual([])
})
