/*
 * Runs point order payments from checkout to outcome against a faked API client and a faked wallet
 * shell. A test sets what the server answers and how the wallet behaves, moves the clock and the
 * app's foreground by hand, then checks the outcome, the requests made and how often a wallet was
 * opened. The clock is fake, so a wait for a silent wallet ends only when the test advances it.
 * Several tests use order ids of their own, since what is remembered about an order can outlast
 * one payment.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { WalletPayment } from '@/platform/shell'
import { decodePaymentCapability } from './payment-capability'
import { listPaymentMethods } from './payment-methods'
import { resolvePaymentRoute } from './payment-route'
import { isPaymentOpen, notifyPaymentForeground } from './payment-wait'
import { checkoutPointOrderAlipay, checkoutPointOrderWechat, fetchPointOrder } from './point-order-checkout'

const channel = (provider: 'alipay' | 'wechat') => ({
  provider,
  clientAction: `${provider}_app`,
  paymentEnabled: true,
  fundsScope: 'real',
  mode: provider,
})
const capability = {
  mode: 'multi',
  provider: 'multi',
  clientAction: null,
  paymentEnabled: true,
  fundsScope: 'real',
  zeroRealFunds: false,
  withdrawalEnabled: true,
  channels: [channel('alipay'), channel('wechat')],
}
const orderInfo = {
  appid: 'a',
  partnerid: 'p',
  prepayid: 'pay',
  package: 'Sign=WXPay',
  noncestr: 'n',
  timestamp: '1',
  sign: 's',
}
/**
 * `open` carries no price, `paid` does: the 60 points that a successful outcome reports come from
 * its `priceSnapshot`, while `pointsGranted` beside it is only a flag.
 */
const open = { orderId: 'o', state: 'pending', paymentState: 'pending', paymentId: 'pay', pointsGranted: false }
const price = { priceSnapshot: { packageId: 'p', pointsGranted: 60, priceCnyMinor: 600 } }
const paid = { ...open, ...price, state: 'succeeded', paymentState: 'succeeded', pointsGranted: true }
const inWechat = { type: 'wechat_app', fundsScope: 'real', expiresAt: '2100-01-01T00:00:00Z', orderInfo }
const inAlipay = { type: 'alipay_app', fundsScope: 'real', orderString: 'signed' }

/**
 * Keyed by the last segment of the request path: 'checkout' or 'reconcile' for a step, the order's
 * id for the order itself. An `Error` as the value is thrown instead of returned.
 */
let answers: Record<string, unknown>
let asked: string[]
let wallet: (payment: WalletPayment) => Promise<unknown>
/**
 * Read at each call of the shell's `read`, so a test can change it after the setup.
 */
let system: string

beforeEach(() => {
  vi.useFakeTimers()
  asked = []
  system = 'Android'
  answers = { 'provider-capability': capability, checkout: { ...open, clientAction: inWechat }, reconcile: paid }
  wallet = async () => ({ errCode: 0 })
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path) => {
    // `/…/o/checkout` is noted as 'checkout' and `/…/o` as 'o', so `asked.at(-1)` tells which step
    // came last.
    const name = path.split('/').at(-1) ?? ''
    asked.push(name)
    const data = answers[name]
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family: system === 'HarmonyOS' ? 'app-harmony' : 'app', osName: system }) },
      wallets: {
        providers: async () => ['alipay', 'wxpay'],
        // Looks `wallet` up at the time of the call, so that a test can replace it after the shell
        // was built.
        pay: (payment) => wallet(payment),
        setAlipayEnvironment: async (name) => name,
      },
    },
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  delete window.tavloShell
})

/** The user goes to the other app, and comes back after a while. */
async function visitWallet(ms = 5000): Promise<void> {
  // Lets the checkout request finish and the wallet open before the app goes to the background.
  await vi.advanceTimersByTimeAsync(10)
  notifyPaymentForeground(false)
  await vi.advanceTimersByTimeAsync(ms)
  notifyPaymentForeground(true)
}

it('believes the server, not the wallet', async () => {
  expect(await checkoutPointOrderWechat({ orderId: 'o' })).toMatchObject({ ok: true, data: { pointsGranted: 60 } })
  // The wallet still reports success here; only the server's answer has changed.
  answers.reconcile = open
  expect(await checkoutPointOrderWechat({ orderId: 'unpaid' })).toMatchObject({
    kind: 'unknown-outcome',
    recoveryAction: 'observe-order',
  })
})

it('asks the server 1.2 s after an Android user is back without an answer, and hears no later one', async () => {
  let answer: (value: unknown) => void = () => undefined
  wallet = () => new Promise((resolve) => (answer = resolve))
  const paying = checkoutPointOrderWechat({ orderId: 'o' })
  await visitWallet()
  expect(isPaymentOpen()).toBe(true)
  // Stops 1 ms short of the limit: the last request is still the checkout. The next millisecond
  // brings the server's answer.
  await vi.advanceTimersByTimeAsync(1199)
  expect(asked.at(-1)).toBe('checkout')
  await vi.advanceTimersByTimeAsync(1)
  expect(await paying).toMatchObject({ ok: true })
  // The payment has already been settled by the server's answer, so this late failure must change
  // nothing.
  answer({ errCode: -1 })
  expect(isPaymentOpen()).toBe(false)
})

it('asks the server 3 s after another phone’s user is back without an answer, and can pay at once again', async () => {
  system = 'HarmonyOS'
  const opened = vi.fn(() => new Promise(() => undefined))
  wallet = opened
  answers.reconcile = open
  const paying = checkoutPointOrderWechat({ orderId: 'harmony' })
  await visitWallet()
  await vi.advanceTimersByTimeAsync(2999)
  expect(asked.at(-1)).toBe('checkout')
  await vi.advanceTimersByTimeAsync(1)
  expect(await paying).toMatchObject({ recoveryAction: 'observe-order' })
  // The server has just said that the order is open, so the second press reaches the wallet
  // without an earlier doubt to clear up.
  void checkoutPointOrderWechat({ orderId: 'harmony' })
  await visitWallet()
  expect(opened).toHaveBeenCalledTimes(2)
  // Runs out the second wait, so that no payment stays open for the next test.
  await vi.advanceTimersByTimeAsync(3000)
})

it.each([
  ['lost', new Error('lost')],
  ['provider-down', new ApiClientError('unknown_error', '', { status: 503 })],
])('opens no wallet again for an order that may have been paid, before the server has asked: %s', async (id, why) => {
  const opened = vi.fn(() => new Promise(() => undefined))
  wallet = opened
  // `id` names the case, the order and the key of its answer. The order itself reads as open,
  // which proves nothing while the provider can't be asked, so the doubt about the first payment
  // remains.
  Object.assign(answers, { reconcile: why, [id]: { ...open, orderId: id } })
  const pay = () => checkoutPointOrderWechat({ orderId: id })
  const first = pay()
  await visitWallet()
  await vi.advanceTimersByTimeAsync(1200)
  expect(await first).toMatchObject({ recoveryAction: 'observe-order' })
  // The server is asked before a wallet is opened. That fails again, so the count stays at one.
  expect(await pay()).toMatchObject({ recoveryAction: 'check-order' })
  expect(opened).toHaveBeenCalledTimes(1)

  // Now the server can say that nothing was paid, which allows a second wallet.
  answers.reconcile = open
  void pay()
  await visitWallet()
  await vi.advanceTimersByTimeAsync(1200)
  expect(opened).toHaveBeenCalledTimes(2)
  // They have been in the wallet once more.
  await visitWallet()
  answers.reconcile = paid
  // The check that comes first finds the order paid, so the count stays at two.
  expect(await pay()).toMatchObject({ ok: true })
  expect(opened).toHaveBeenCalledTimes(2)
})

it('waits for whoever is away for minutes, and 90 s for a wallet that never opens', async () => {
  wallet = () => new Promise(() => undefined)
  const paying = checkoutPointOrderWechat({ orderId: 'slow' })
  // Five minutes in the background don't end the wait: the 1.2 s count from the return.
  await visitWallet(300_000)
  expect(asked.at(-1)).toBe('checkout')
  await vi.advanceTimersByTimeAsync(1200)
  expect(await paying).toMatchObject({ ok: true })
  const unopened = checkoutPointOrderWechat({ orderId: 'unopened' })
  // The app never leaves the foreground here, so the 90 s limit applies; the extra 10 ms leave
  // room for the steps before the wallet.
  await vi.advanceTimersByTimeAsync(90_010)
  expect(await unopened).toMatchObject({ ok: true })
})

// Each row gives the changed answers, the changed request and the expected outcome. The first two
// differ from the standard answers, which name payment 'pay' and real funds.
it.each<[string, Record<string, unknown>, object, object]>([
  ['another payment', {}, { expectedPaymentId: 'other' }, { message: '原支付记录已变化，请刷新订单。' }],
  ['other funds', {}, { expectedFundsScope: 'sandbox' }, { message: '支付环境已切换，请刷新页面后重新确认支付。' }],
  [
    'a new price',
    { checkout: new ApiClientError('conflict', '', { serverCode: 'payment_amount_mismatch' }) },
    {},
    { kind: 'price-changed' },
  ],
  [
    'a provider that is down',
    { checkout: new ApiClientError('unknown_error', '', { status: 503 }) },
    {},
    { message: '微信支付暂不可用，未扣款、未发放积分。' },
  ],
  [
    'a refusal of its own kind',
    { checkout: new ApiClientError('conflict', '', { status: 409, serverCode: 'buyer_frozen' }) },
    {},
    { kind: 'blocked_by_env', message: '本次支付未被受理，未扣款、未发放积分。' },
  ],
  [
    'a lost answer',
    { checkout: new ApiClientError('timeout', '') },
    {},
    { kind: 'unknown-outcome', recoveryAction: 'check-order' },
  ],
  ['a page that was left', {}, { isActive: () => false }, { kind: 'unknown-outcome' }],
])('opens no wallet for %s', async (_name, changes, request, outcome) => {
  // Wraps the wallet that reports success, so a payment wrongly handed over would be counted and
  // not left hanging.
  const opened = vi.fn(wallet)
  wallet = opened
  Object.assign(answers, changes)
  expect(await checkoutPointOrderWechat({ orderId: 'o', ...request })).toMatchObject(outcome)
  expect(opened).not.toHaveBeenCalled()
})

it.each([
  [
    { 'provider-capability': { ...capability, channels: [] } },
    '当前环境未开通微信支付。',
    '当前环境未开通支付宝支付。',
  ],
  [
    { checkout: new ApiClientError('unknown_error', '', { status: 503 }) },
    '微信支付暂不可用。',
    '支付宝支付暂不可用。',
  ],
  [{ checkout: new ApiClientError('conflict', '', { status: 409 }) }, '本次支付未被受理。', '本次支付未被受理。'],
])('tells nobody who goes on with a payment that no money was taken %#', async (changes, wechat, alipay) => {
  Object.assign(answers, changes)
  // An expected payment id marks a payment that was begun before. Money may have moved in it, so
  // the messages leave out the assurance that the test above expects for a new one.
  const begun = { orderId: 'begun', expectedPaymentId: 'pay' }
  expect(await checkoutPointOrderWechat(begun)).toMatchObject({ kind: 'blocked_by_env', message: wechat })
  expect(await checkoutPointOrderAlipay(begun)).toMatchObject({ kind: 'blocked_by_env', message: alipay })
})

it('repeats Alipay’s "cancelled" only after the server has answered', async () => {
  // The wallet rejects with its cancel code in all three rounds; only the answer to `reconcile`
  // differs, and it decides the message.
  wallet = () => Promise.reject(Object.assign(new Error('cancel'), { code: 6001 }))
  Object.assign(answers, { checkout: { ...open, clientAction: inAlipay }, reconcile: open })
  const pay = () => checkoutPointOrderAlipay({ orderId: 'o' })
  expect(await pay()).toMatchObject({ message: '本次付款已取消，可查看原订单。' })
  answers.reconcile = new Error('lost')
  expect(await pay()).toMatchObject({ message: '支付结果确认中，请稍后在订单记录核验，未确认前不会重复扣款。' })
  answers.reconcile = paid
  expect(await pay()).toMatchObject({ ok: true })
})

it('tells an order that is gone from one that could not be read', async () => {
  answers.o = new ApiClientError('not_found', '', { status: 404 })
  expect(await fetchPointOrder('o')).toEqual({ ok: false, unavailable: true, isGone: true })
  // An answer about another order is no proof that this one is gone, so it counts as unread.
  answers.o = { ...open, orderId: 'other' }
  expect(await fetchPointOrder('o')).toEqual({ ok: false, unavailable: false, isGone: false })
})

it.each([
  [{ state: 'pending', paymentState: 'succeeded' }, true],
  [{ state: 'new', paymentState: 'refunded' }, true],
  [{ state: 'pending', paymentState: 'pending' }, false],
])('believes an order only once its payment has ended while the provider can’t be asked: %o', async (states, ok) => {
  // The 503 makes the order itself the fallback. Its `paymentState` decides: 'succeeded' and
  // 'refunded' are ends even where `state` lags behind, whereas a pending payment leaves the
  // failure standing.
  Object.assign(answers, {
    reconcile: new ApiClientError('unknown_error', '', { status: 503 }),
    o: { ...open, ...states },
  })
  expect(await fetchPointOrder('o', true)).toMatchObject({ ok })
})

it('offers the wallets that can be used, and says why others can not', async () => {
  const both = decodePaymentCapability(capability)
  // The capability lists Alipay first; the preferred wallet is moved to the front.
  const usable = (await listPaymentMethods(both, true, 'wechat')).filter(({ disabled }) => !disabled)
  expect(usable.map(({ id }) => id)).toEqual(['wechat', 'alipay'])
  const elsewhere = await listPaymentMethods(both, false)
  expect(elsewhere.map(({ disabledReason }) => disabledReason)).toContain('当前客户端暂不支持此支付方式。')
  expect(resolvePaymentRoute(both, false)).toMatchObject({ route: 'blocked' })
  const sandbox = decodePaymentCapability({ paymentEnabled: true, mode: 'sandbox' })
  // The same `false` that blocks the real wallets above doesn't block the sandbox, even with a
  // wallet named as the preference.
  expect(resolvePaymentRoute(sandbox, false, 'wechat').route).toBe('sandbox')
})
