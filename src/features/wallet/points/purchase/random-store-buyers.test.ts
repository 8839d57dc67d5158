import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { settlePendingApplePurchases } from '../../app-store/settle-at-start'
import { useStorePurchase } from './use-store-purchase'

const DAY_MS = 24 * 3_600_000
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Presses anything, leaves at any moment and loses a third of all calls, until somebody says that the points are there. */
async function buyAtRandom(seed: number) {
  const chance = createChance(seed)
  localStorage.clear()
  const phone = await openBuyerPhone()
  Object.assign(phone.pose, { system: 'ios', store: 'buys' })
  let page = openPageSetup(useStorePurchase)
  let isForeign = false
  const isTold = (): boolean =>
    phone.opened.some((url) => url.includes('points-success')) ||
    messages.state.toast?.text.startsWith('此前的购买已到账') === true

  /** The shell looks for what was paid whenever the app is shown. */
  function show(): void {
    void settlePendingApplePurchases()
    page.show()
  }
  async function leave(): Promise<void> {
    page.hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    show()
  }
  function restart(): void {
    closePageSetups()
    void settlePendingApplePurchases()
    page = openPageSetup(useStorePurchase)
  }
  async function lendPhone(): Promise<void> {
    await phone.signInAs('xiaoman')
    await pass(500)
    isForeign ||= isTold()
    await phone.signInAs('chenmo')
  }
  const press = (): void => page.result.submit()
  /** While the store covers the app. */
  async function turnAway(): Promise<void> {
    const { hide } = page
    document.addEventListener('visibilitychange', hide)
    press()
    await pass(3000)
    document.removeEventListener('visibilitychange', hide)
    show()
  }
  /** The buyer reads whatever is told meanwhile. */
  async function wait(ms: number): Promise<void> {
    for (let passed = 0; passed < ms && !isTold(); passed += 500) await pass(Math.min(500, ms))
  }

  await pass(50)
  for (let step = 0; step < 25 && !isTold(); step += 1) {
    phone.pose.store = chance.pick(['buys', 'buys', 'cancels', 'waits', 'declined', 'forbidden', 'fails']) ?? 'buys'
    const does = chance.pick(['drop-answer', 'drop-request'] as const) ?? 'drop-answer'
    if (chance.isIn(0.35)) await phone.fail({ path: '/api/v1/apple-iap*', does, times: 1 })
    const deed = chance.isIn(0.6) ? press : chance.pick([leave, turnAway, lendPhone, restart])
    // Whoever borrows the phone only looks.
    if (deed === lendPhone) await lendPhone()
    else void deed?.()
    await wait(chance.pick([20, 500, 3000, 30_000]) ?? 0)
  }

  // With a good network and a day later everybody gets what they wanted.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  phone.pose.store = 'buys'
  await wait(100_000)
  for (let day = 0; day < 3 && !isTold(); day += 1) {
    vi.setSystemTime(Date.now() + DAY_MS)
    restart()
    await wait(3000)
    for (let tap = 0; tap < 2 && !isTold(); tap += 1) {
      press()
      await wait(3000)
    }
  }
  const points = await phone.readPoints()
  const end = { seed, isForeign, isTold: isTold(), points }
  closePageSetups()
  await pass(100_000)
  messages.hideToast()
  phone.close()
  return end
}

it("takes money once and tells so, whatever buyers do in the phone's own store", async () => {
  const ends = []
  for (const seed of seedsOr([1, 2, 3, 5, 8, 18, 27, 32, 41, 62, 78, 108])) ends.push(await buyAtRandom(seed))
  expect(ends.filter(({ isTold, isForeign, points }) => !isTold || isForeign || points !== 5060)).toEqual([])
})
