// @vitest-environment node
import { expect, it, onTestFinished, vi } from 'vitest'
import { createChance } from '../../tests/support/chance'
import { createWorld } from '../world'
import { CHANNELS, payAtProvider } from './payments'
import { cancelOrder, checkOut, createOrder, settleOrder } from './point-orders'
import { pointsOf } from './points-account'

/**
 * The walks use one buyer, so everything in a fresh world that belongs to this id comes from its
 * own steps.
 */
const BUYER = 'buyer'
const MINUTE = 60_000

/** Two phones, a few wallets left open, a cancel here and there: refused calls do nothing. */
function shop(seed: number) {
  // The same seed gives the same walk, so a run that breaks can be repeated by its number.
  const chance = createChance(seed)
  const world = createWorld()
  const { finance, points } = world
  const isOwn = ({ ownerId }: { ownerId: string }): boolean => ownerId === BUYER
  const own = () => finance.payments.filter(isOwn)
  const buy = () => createOrder(world, BUYER, { packageId: 'points-60', idempotencyKey: `wish-${seed}` })
  const steps = [
    () => {
      // The key is the same within a walk, so buying again settles and returns the one order. If
      // it has failed, the checkout needs the confirmation; otherwise `isAgain` is false and
      // spreads to nothing.
      const order = buy()
      const failed = { expectedRetryPackageId: 'points-60', expectedRetryPoints: 60 }
      const isAgain = order.state === 'failed' && { ...failed, expectedFailedPaymentId: order.payment?.paymentId }
      checkOut(world, order, chance.pick(CHANNELS) ?? 'alipay', { ...isAgain })
    },
    () => {
      // This can pick a payment that is already closed, and that refusal is part of the test.
      const payment = chance.pick(own())
      if (payment) payAtProvider(payment, chance.isIn(0.6))
    },
    () => cancelOrder(world, buy(), chance.pick(own())?.paymentId ?? '', 'real'),
    () => settleOrder(world, buy(), chance.isIn(0.5)),
    () => vi.setSystemTime(Date.now() + (chance.pick([1, 6, 60, 600]) ?? 1) * 1000),
  ]
  for (let step = 0; step < 40; step += 1) {
    try {
      chance.pick(steps)?.()
    } catch {
      // Refused.
    }
  }
  // Twenty minutes exceed the fifteen in which an order can be paid, so the last settling ends
  // whatever is still open.
  vi.setSystemTime(Date.now() + 20 * MINUTE)
  const { state } = settleOrder(world, buy())
  const paid = own().filter(({ outcome }) => outcome?.isPaid).length
  return { orders: finance.orders.filter(isOwn).length, paid, credited: (pointsOf(points, BUYER) - 5000) / 60, state }
}

it('credits exactly what was paid, and takes money for a wish once, in whatever order things happen', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const ends = Array.from({ length: 200 }, (_, seed) => shop(seed))
  const isSound = ({ orders, paid, credited, state }: (typeof ends)[number]): boolean =>
    orders === 1 && paid === credited && paid === (state === 'succeeded' ? 1 : 0) && state !== 'pending'
  // The index is the seed, so a failure names the walk to replay.
  expect(ends.findIndex((end) => !isSound(end))).toBe(-1)
  // Without this, walks that never got as far as a payment would pass as well.
  expect(new Set(ends.map(({ state }) => state))).toEqual(new Set(['succeeded', 'failed', 'cancelled']))
})
