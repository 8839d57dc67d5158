/*
 * Checks when payInApp tells a page how its payment ended, and which checks may clear the doubt
 * about an order. The tests flip isPaid, move a fake clock, send the app away and back, and then
 * look at what was told. What order-checks and pay-in-app remember outlives a single test, so each
 * one uses order ids of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { mayBePaid, noteCheck } from './order-checks'
import { payInApp } from './pay-in-app'
import { notifyPaymentForeground } from './payment-wait'

const MINUTE_MS = 60_000
let isPaid: boolean
let asked: number

beforeEach(() => {
  vi.useFakeTimers()
  isPaid = false
  asked = 0
})
afterEach(() => void vi.useRealTimers())

/** A wallet that has been open, and a server that knows of a payment as soon as it is made. */
const pay = (orderId: string, ended: (outcome: string) => void): Promise<string | null> =>
  payInApp({
    orderId,
    ended,
    async ask() {
      asked += 1
      return { outcome: isPaid ? 'paid' : 'open', hasEnded: isPaid }
    },
    open: async () => null,
  })
/** Back to the wallet, and into the app again. */
async function visitWallet(ms: number): Promise<void> {
  notifyPaymentForeground(false)
  await vi.advanceTimersByTimeAsync(ms)
  notifyPaymentForeground(true)
  await vi.advanceTimersByTimeAsync(0)
}

it.each([
  ['within the minute', 0],
  ['at a later return', 5 * MINUTE_MS],
  ['after a long absence', 40 * MINUTE_MS],
])('tells the end of a payment once: %s', async (when, awayMs) => {
  const ended = vi.fn()
  expect(await pay(when, ended)).toBe('open')
  isPaid = true
  // Five minutes lie within the 15 of FOLLOW_MS. Forty lie beyond it, where the return brings one
  // last look before the order is dropped.
  await (awayMs > 0 ? visitWallet(awayMs) : vi.advanceTimersByTimeAsync(10_000))
  await visitWallet(1000)
  expect(ended.mock.calls).toEqual([['paid']])
})

it('tells the last page that has tried, and asks no more once it has', async () => {
  const [first, second] = [vi.fn(), vi.fn()]
  await pay('tried twice', first)
  await pay('tried twice', second)
  isPaid = true
  await visitWallet(1000)
  const before = asked
  await visitWallet(1000)
  expect([first.mock.calls, second.mock.calls, asked - before]).toEqual([[], [['paid']], 0])
})

it('believes no check that was sent before the wallet was opened', async () => {
  const orderId = 'slow check'
  let answer = (): void => undefined
  const open = async () => null
  const ask = () => Promise.reject(new Error('unavailable'))
  const pay = () => payInApp({ orderId, ask, open, ended: null }).catch(() => null)
  await pay()
  const early = noteCheck(orderId, () => new Promise<void>((resolve) => (answer = resolve)))
  await noteCheck(orderId, async () => undefined)
  expect(mayBePaid(orderId)).toBe(false)
  // The check just answered has settled the doubt, so this opens a wallet again and replaces the
  // order's entry. The early check still holds the old entry, so its answer can't remove the new
  // failure mark.
  await pay()
  answer()
  await early
  expect(mayBePaid(orderId)).toBe(true)
})
