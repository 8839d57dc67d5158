/*
 * Runs the points purchase and its outcome page on fake timers, against a simulated phone whose
 * requests can be made to fail. A fault is laid on one path with phone.fail, the page is driven
 * through its own composable, and the test then reads what the buyer is told and what the server's
 * books hold. The tests move time with pass, and whatever a page waits for needs it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { parseQuery } from '@/lib/query'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import type { FaultOrder } from '../../../../service/fault-orders'
import { usePointsOutcome } from './outcome/use-points-outcome'
import { usePointsPurchase } from './purchase/use-points-purchase'

// A server that has too much to do, or wants a new token, has done nothing.

const CREATE = { path: '/api/v1/point-orders', method: 'POST' }
const CANCEL = { path: '/api/v1/point-orders/*/cancel' }
const NOT_NOW: [status: number, fault: Omit<FaultOrder & { does: 'refuse' }, 'path'>][] = [
  [429, { does: 'refuse', status: 429, times: 1 }],
  // The request client renews the token after the first one.
  [401, { does: 'refuse', status: 401, times: 2 }],
]

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => {
  vi.useFakeTimers()
  phone = await openBuyerPhone()
})
afterEach(() => phone.finish())
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const states = async () => (await phone.readBooks()).orders.map(({ state }) => state)

async function openPurchase() {
  const { result } = openPageSetup(usePointsPurchase)
  await pass(50)
  async function buy(id = 'points-60'): Promise<void> {
    result.select(id)
    // Not awaited: on fake timers the payment can't settle until the clock is moved on the next
    // line.
    void result.pay()
    await pass(95_000)
  }
  return { ...result, buy }
}

it.each(NOT_NOW)(
  'lets its buyer choose another package when the order wasn’t taken now: %i',
  async (_status, fault) => {
    await phone.fail({ ...CREATE, ...fault })
    const { buy, payment, isLocked } = await openPurchase()
    await buy()
    expect([payment.error, isLocked.value]).toEqual(['订单暂时无法创建，请确认积分套餐后重试。', false])
    await buy('points-300')
    // The books start at 5000 points, so 5300 is the second package alone; the refused try has
    // left no order behind.
    expect([await states(), await phone.readPoints()]).toEqual([['succeeded'], 5300])
  },
)

it.each(NOT_NOW)(
  'makes one order when its answer was lost, and the next try came too soon: %i',
  async (_status, fault) => {
    await phone.fail({ ...CREATE, does: 'drop-answer', times: 1 })
    const { buy, payment } = await openPurchase()
    await buy()
    await phone.fail({ ...CREATE, ...fault })
    await buy()
    // The refusal answers the second try only. The first may still have made an order, so the
    // doubt has to stay.
    expect(payment.isUnknown).toBe(true)
    await buy()
    // A second order would show as another state, and as 5120 points instead of 5060.
    expect([await states(), await phone.readPoints()]).toEqual([['succeeded'], 5060])
  },
)

it.each(NOT_NOW)('lets its buyer cancel again, or pay, when that wasn’t taken now: %i', async (_status, fault) => {
  phone.pose.wallet = 'leaves'
  await (await openPurchase()).buy()
  closePageSetups()
  const query = parseQuery(phone.opened.at(-1)?.split('?')[1])
  const { view, actions } = openPageSetup(usePointsOutcome, query).result
  await pass(50)
  async function cancel(): Promise<void> {
    actions.ask()
    void actions.cancel()
    await pass(50)
  }
  await phone.fail({ ...CANCEL, ...fault })
  await cancel()
  // The order is still open after the refusal, so both ways out stay on offer.
  expect([view.value.primary.label, view.value.secondary?.label]).toEqual(['取消订单', '继续支付 ¥6.00'])
  await cancel()
  expect(await states()).toEqual(['cancelled'])
})
