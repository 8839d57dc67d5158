/*
 * Lets a buyer act at random on an unpaid order while requests get lost, then checks that the page
 * and the server's books agree. pressAtRandom plays one seeded run: it draws deeds until the order
 * is over or thirty steps are done, restores the network, gives the page time to recover and
 * reports how things ended. The test at the end runs it for several seeds and judges these
 * reports. Time is faked and spies are set in every run, so both are undone after the test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { openBuyerPhone } from '../../../../../tests/support/buyer-phone'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { awaitBuyer, visitAnyhow } from '../../../../../tests/support/lingering-buyer'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { useProductionOrder } from './use-production-order'

const ORDER = 'production-awaiting'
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

/** Pays, cancels, leaves and lends the phone at random while calls get lost, until the page has told how the order ended. */
async function pressAtRandom(seed: number) {
  // The choices of the run are drawn from this seed, which is also part of the report, so a
  // failing run can be named and played again.
  const chance = createChance(seed)
  const phone = await openBuyerPhone('linwan')
  phone.pose.system = seed % 2 ? 'android' : 'ios'
  await phone.call('/dev/finance', { funding: 'multi' })
  let isOrderedAnew = false
  vi.spyOn(pageNavigator, 'run').mockImplementation(async () => {
    // One navigation in five fails. isOrderedAnew then stays false and the run goes on, so the
    // page has to cope with a way that didn't open.
    if (chance.isIn(0.2)) return { ok: false, reason: 'failed' }
    isOrderedAnew = true
    return { ok: true }
  })
  const open = () => {
    const shown = openPageSetup(useProductionOrder, { id: ORDER })
    shown.followApp()
    return shown
  }
  let page = open()
  await pass(100)
  // Looks the page up at each call, because restart puts another one in its place.
  const view = () => page.result.view.value
  // Compared with false on purpose: while no order is shown the value is undefined, and that must
  // not end the run.
  const isOver = (): boolean => isOrderedAnew || view().item?.production.canCancelPending === false
  const answer = (): void => {
    const [question] = messages.state.modals
    question?.answer(chance.isIn(0.8) ? 'confirmed' : 'cancelled')
    const { state, select, confirm, close } = page.result.wallets
    // Picks only among the methods that are not disabled; if there is none, nothing is selected
    // and the choice is still confirmed or closed.
    const method = chance.pick(state.methods.filter(({ disabled }) => !disabled))
    if (method) select(method.id)
    if (chance.isIn(0.8)) confirm()
    else close()
  }

  let isForeign = false
  const deeds = {
    pay: () => void page.result.ways.pay(),
    cancel: () => void page.result.ways.cancel(),
    refresh: () => void page.result.ways.refresh(),
    answer,
    async leave() {
      page.hide()
      await pass(chance.pick([100, 5000, 60_000]) ?? 0)
      page.show()
    },
    async lendPhone() {
      await phone.signInAs('xiaoman')
      await pass(500)
      // Half a second after the other account signed in, no order may be visible. The assignment
      // keeps a true, so a later clean visit can't hide an earlier leak.
      isForeign ||= view().item !== null
      await phone.signInAs('linwan')
    },
    restart() {
      closePageSetups()
      page = open()
    },
    // Settles a payment that is still pending from the server's side, at a moment the page knows
    // nothing about.
    async payLater() {
      const { payments } = await phone.readBooks()
      const left = payments.find(({ payableId, state }) => payableId === ORDER && state === 'pending')
      if (left) await phone.call('/dev/payments', { paymentId: left.paymentId, isPaid: true })
    },
  }
  // Repeats stand for weight. Seven draws in ten come from this list and the rest from all eight
  // deeds, so pay comes up with 0.7 × 2/6 + 0.3 × 1/8, about 27 times in 100.
  const usual = [deeds.pay, deeds.pay, deeds.cancel, deeds.answer, deeds.answer, deeds.answer]

  for (let step = 0; step < 30 && !isOver(); step += 1) {
    visitAnyhow(phone.pose, chance)
    const does = chance.pick(['drop-answer', 'drop-request'] as const) ?? 'drop-answer'
    const path = chance.pick(['/api/v1/production-orders/*', '/api/v1/finance/*']) ?? ''
    // For a while the provider neither answers nor sends word of what was paid.
    await phone.call('/dev/finance', { isProviderSilent: step >= 5 && step < 15 })
    if (chance.isIn(0.35)) await phone.fail({ path, does, times: 1 })
    const deed = chance.pick(chance.isIn(0.7) ? usual : Object.values(deeds))
    // Some deeds return a promise and others nothing, and this waits for either. Pay, cancel and
    // refresh discard theirs, so the next deed can cut in while they are still under way.
    await Promise.resolve(deed?.())
    await pass(chance.pick([20, 500, 3000, 100_000]) ?? 0)
    await awaitBuyer()
  }

  // With a good network the page says by itself how things stand, and can be used again.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  await phone.call('/dev/finance', { isProviderSilent: false })
  // Questions left open are declined; otherwise a step could go on waiting for its buyer and look
  // stuck.
  for (const question of messages.state.modals) question.answer('cancelled')
  await pass(200_000)
  page.hide()
  page.show()
  await pass(1000)
  const { payments, productions } = await phone.readBooks()
  const state = productions.find(({ orderId }) => orderId === ORDER)?.state ?? ''
  const { item, step, actionNeedsRead, unclear } = view()
  const paid = payments.filter(({ payableId, captured }) => payableId === ORDER && captured).length
  // isStuck means that a step, a needed reading or a doubt is left over despite the good network.
  // isUntrue means that the page led on to a new order although the books don't have this one as
  // cancelled.
  const end = {
    seed,
    state,
    paid,
    isForeign,
    shown: item?.production.state,
    isStuck: step !== null || actionNeedsRead || unclear,
    isUntrue: isOrderedAnew && state !== 'cancelled',
  }
  closePageSetups()
  // Lets timers that outlive the page run out before the phone is closed.
  await pass(100_000)
  phone.close()
  return end
}

it('says how an order stands, and takes money once, whatever its buyer does', async () => {
  const ends: Awaited<ReturnType<typeof pressAtRandom>>[] = []
  for (const seed of seedsOr([1, 2, 3, 4, 5, 6, 7, 8])) ends.push(await pressAtRandom(seed))
  // Unpaid and cancelled orders must have no captured payment, all other states exactly one. A
  // cancelled order with one capture is therefore wrong, and so is a paid one with two.
  const isPaidFor = (state: string): number => (['awaiting_payment', 'cancelled'].includes(state) ? 0 : 1)
  const isWrong = (end: (typeof ends)[number]): boolean =>
    end.shown !== end.state || end.paid !== isPaidFor(end.state) || end.isForeign || end.isStuck || end.isUntrue
  expect(ends.filter(isWrong)).toEqual([])
  // Guards the test itself: if all runs ended in the same state, the random deeds would prove
  // little.
  expect(new Set(ends.map(({ state }) => state)).size).toBeGreaterThan(1)
})
