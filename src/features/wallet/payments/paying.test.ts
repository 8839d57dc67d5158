/*
 * Pays one order of points with each wallet on a simulated phone, and compares what the buyer is
 * told with what the order and the books say afterwards. Each test starts with a new order and a
 * fake clock, so nothing that waits for a timer goes on until the test moves the time. The table
 * of cases changes how the phone behaves or loses one request, and then pays again as usual to
 * show that money is taken no more than once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shellModule, type WalletModule } from '@/platform/shell'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import type { Pose } from '../../../../dev/posed-phone/pose'
import type { FaultOrder } from '../../../../service/fault-orders'
import type { PaymentOutcome } from './payment-outcome'
import { describePointOrder } from './point-order-status'
import { checkoutPointOrder, checkoutPointOrderWechat, fetchPointOrder } from './point-order-checkout'
import { WALLET_PROVIDERS, type WalletProvider } from './wallets'

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
let orderId: string

beforeEach(async () => {
  vi.useFakeTimers()
  phone = await openBuyerPhone()
  const order = await phone.call('/api/v1/point-orders', { packageId: 'points-60', idempotencyKey: 'one-wish' })
  orderId = String(order.orderId)
})
afterEach(async () => {
  // A wallet that still owes an answer would hold up the next test.
  await vi.advanceTimersByTimeAsync(100_000)
  phone.close()
  vi.useRealTimers()
})

async function pay(wallet: WalletProvider): Promise<PaymentOutcome> {
  const paying = checkoutPointOrder(wallet, { orderId, expectedFundsScope: 'real', expectedAmountMinor: 600 })
  // The checkout is started but not awaited before the clock moves: awaited first, it could wait
  // forever for a timer that only this line advances.
  await vi.advanceTimersByTimeAsync(95_000)
  return paying
}

async function look(): Promise<string> {
  const order = await fetchPointOrder(orderId, true)
  return order.ok ? describePointOrder(order.data).phase : 'unreadable'
}

/**
 * The two losses differ in what the server knows. After a dropped checkout request the order is
 * still 'pending'; after a dropped answer it is already 'awaiting_payment'.
 */
const lost = (step: string, does: 'drop-answer' | 'drop-request'): FaultOrder => ({
  path: `/api/v1/point-orders/*/${step}`,
  does,
  times: 1,
})

const PAID = 'succeeded'
const OPEN = 'awaiting_payment'

/**
 * `told` holds only the fields of the outcome that matter, as it is compared with toMatchObject.
 * `found` is the phase that a fresh look at the order gives afterwards.
 */
const CASES: readonly [
  name: string,
  pose: Partial<Pose>,
  fault: FaultOrder | undefined,
  told: object,
  found: string,
][] = [
  ['paid', {}, undefined, { ok: true }, PAID],
  ['paid, and the wallet says so first', { walletAnswer: 'before' }, undefined, { ok: true }, PAID],
  ['paid, and the wallet never says so', { walletAnswer: 'never' }, undefined, { ok: true }, PAID],
  ['paid, and the wallet says so late', { walletAnswer: 'late' }, undefined, { ok: true }, PAID],
  ['paid, and the check is lost', {}, lost('reconcile', 'drop-request'), { recoveryAction: 'observe-order' }, PAID],
  ['paid, and its answer is lost', {}, lost('reconcile', 'drop-answer'), { recoveryAction: 'observe-order' }, PAID],
  ['the checkout is lost', {}, lost('checkout', 'drop-request'), { kind: 'unknown-outcome' }, 'pending'],
  ['the answer to the checkout is lost', {}, lost('checkout', 'drop-answer'), { kind: 'unknown-outcome' }, OPEN],
  ['cancelled', { wallet: 'cancels' }, undefined, { recoveryAction: 'check-order' }, OPEN],
  ['left without an answer', { wallet: 'leaves' }, undefined, { recoveryAction: 'observe-order' }, OPEN],
  ['no wallet', { wallets: 'none' }, undefined, { kind: 'blocked_by_env' }, OPEN],
  [
    'refused by the wallet',
    { wallet: 'fails' },
    undefined,
    { message: expect.stringContaining('支付未完成') },
    'failed',
  ],
]

it.each(WALLET_PROVIDERS.flatMap((wallet) => CASES.map((one) => [wallet, ...one] as const)))(
  'takes money once with %s and tells the truth: %s',
  async (wallet, _name, pose, fault, told, found) => {
    // A copy, because the next line changes phone.pose in place and the second payment needs the
    // usual behaviour back.
    const usual = { ...phone.pose }
    Object.assign(phone.pose, pose)
    if (fault) await phone.fail(fault)
    expect(await pay(wallet)).toMatchObject(told)
    expect(await look()).toBe(found)

    // A buyer without points tries again, until nothing is left to pay.
    Object.assign(phone.pose, usual)
    // What this attempt returns doesn't matter, only the books do. The lists below are compared
    // whole, so a second order or payment would fail the test. A paid order adds its 60 points to
    // 5000 once, giving 5060; a failed one stays at 5000 with nothing captured.
    await pay(wallet)
    const isFailed = found === 'failed'
    const { orders, payments } = await phone.readBooks()
    expect(orders.map(({ state }) => state)).toEqual([isFailed ? 'failed' : 'succeeded'])
    expect(payments.map(({ captured }) => captured)).toEqual([!isFailed])
    expect(await phone.readPoints()).toBe(isFailed ? 5000 : 5060)
  },
)

it.each(WALLET_PROVIDERS)('opens %s once when two pages pay at the same moment', async (wallet) => {
  const opened = vi.spyOn(shellModule('wallets') as WalletModule, 'pay')
  await Promise.all([pay(wallet), pay(wallet)])
  expect(opened).toHaveBeenCalledTimes(1)
})

it('shows nobody what somebody else has paid meanwhile, and keeps it for them', async () => {
  phone.pose.walletAnswer = 'never'
  const paying = checkoutPointOrderWechat({ orderId })
  // Half a second lets the checkout get under way for the first buyer; the rest of its time passes
  // with somebody else signed in.
  await vi.advanceTimersByTimeAsync(500)
  await phone.signInAs('xiaoman')
  await vi.advanceTimersByTimeAsync(95_000)
  expect(await paying).toMatchObject({ ok: false, kind: 'unknown-outcome' })
  // Nobody asks for it in the other one's name.
  expect(phone.sent.filter(({ path }) => path.endsWith('/reconcile'))).toEqual([])
  expect([await look(), await phone.readPoints()]).toEqual(['unreadable', 5000])
  await phone.signInAs('chenmo')
  expect([await look(), await phone.readPoints()]).toEqual([PAID, 5060])
})
