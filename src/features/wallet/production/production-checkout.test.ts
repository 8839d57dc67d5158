/*
 * Checks what checkoutProductionOrder tells a buyer, and how often it opens a wallet, for many
 * server replies. The real checkout code runs; the request method of the API client and the
 * phone's shell are replaced. A test changes answers, calls pay, and compares the outcome with
 * opened, asked or mayBePaid. beforeEach sets up a world in which a WeChat payment succeeds, so a
 * test states just what differs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { mayBePaid } from '../payments/order-checks'
import type { OrderCheckout } from '../payments/order-checkout'
import { checkoutProductionOrder } from './production-checkout'

const channel = (provider: 'alipay' | 'wechat') => ({
  provider,
  clientAction: `${provider}_app`,
  paymentEnabled: true,
  fundsScope: 'real',
  mode: provider,
})
const REAL = {
  mode: 'multi',
  provider: 'multi',
  clientAction: null,
  paymentEnabled: true,
  fundsScope: 'real',
  zeroRealFunds: false,
  withdrawalEnabled: true,
  channels: [channel('alipay'), channel('wechat')],
}
const TEST = { mode: 'sandbox', paymentEnabled: true }
const open = { orderId: 'o', state: 'awaiting_payment' }
const paid = { orderId: 'o', state: 'paid' }
const orderInfo = {
  appid: 'a',
  partnerid: 'p',
  prepayid: 'pay',
  package: 'Sign=WXPay',
  noncestr: 'n',
  timestamp: '1',
  sign: 's',
}
const inWechat = { type: 'wechat_app', fundsScope: 'real', expiresAt: '2100-01-01T00:00:00Z', orderInfo }
const inAlipay = { type: 'alipay_app', fundsScope: 'real', orderString: 'signed' }
const refusal = (status: number, serverCode: string): Error =>
  new ApiClientError('conflict', 'no', { status, serverCode })

/**
 * Keyed by the last part of the request path: a checkout of the order reads checkout, and a
 * reading of the order itself reads o. An Error stored here is thrown instead of returned.
 */
let answers: Record<string, unknown>
let asked: [name: string, body: unknown][]
let opened: number
let system: string
/**
 * Runs while the wallet is open, so a test can change the page's state in the middle of a payment.
 */
let onPay: () => void

beforeEach(() => {
  asked = []
  opened = 0
  system = 'Android'
  onPay = () => undefined
  answers = { 'provider-capability': REAL, checkout: { ...open, clientAction: inWechat }, reconcile: paid }
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path, options) => {
    const name = path.split('/').at(-1) ?? ''
    asked.push([name, options?.body && JSON.parse(String(options.body))])
    const data = answers[name]
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family: 'app', osName: system }) },
      wallets: {
        providers: async () => ['alipay', 'wxpay'],
        async pay() {
          opened += 1
          onPay()
          // Holds a success for both wallets, errCode 0 for WeChat and resultStatus 9000 for
          // Alipay, so one fake serves either route.
          return { errCode: 0, resultStatus: '9000' }
        },
        setAlipayEnvironment: async (name) => name,
      },
    },
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  delete window.tavloShell
})

/**
 * The id has spaces around it while the replies say 'o', so a success also shows that it is
 * trimmed before the two are compared.
 */
const pay = (request: Partial<OrderCheckout> = {}) =>
  checkoutProductionOrder({ orderId: ' o ', route: 'wechat', expectedAmountMinor: 900, ended: null, ...request })

const GONE = refusal(404, 'not_found')
const DOWN = refusal(503, 'provider_unavailable')
const FILMED = { ...open, state: 'in_production' }
const UNCLEAR = '支付结果暂未确认，请查询订单状态。'
/**
 * server replaces whole entries of answers, and request overrides pay's defaults; told is the
 * message, opened the number of wallets opened. A 1 with an unclear message means the buyer may
 * have paid, a 0 that no wallet was reached.
 */
const cases: [name: string, server: object, request: Partial<OrderCheckout>, told: string, opened: number][] = [
  ['paid in a wallet', {}, {}, '承制订单已支付。', 1],
  ['the wallet says so, but not the server', { reconcile: open }, {}, UNCLEAR, 1],
  ['Alipay', { checkout: { ...open, clientAction: inAlipay } }, { route: 'alipay' }, '承制订单已支付。', 1],
  ['paid already', { checkout: paid }, {}, '承制订单已支付。', 0],
  ["another order's answer", { checkout: { ...paid, orderId: 'x' } }, {}, UNCLEAR, 0],
  ['the wrapped answer of a check', { reconcile: { data: paid } }, {}, '承制订单已支付。', 1],
  [
    'parameters that seem too old on this phone',
    { checkout: { ...open, clientAction: { ...inWechat, expiresAt: '2020-01-01T00:00:00Z' } } },
    {},
    '承制订单已支付。',
    1,
  ],
  [
    'parameters for other funds',
    { checkout: { ...open, clientAction: { ...inWechat, fundsScope: 'sandbox' } } },
    {},
    '支付信息暂未确认，请查询订单状态。',
    0,
  ],
  ['other funds than shown', {}, { expectedFundsScope: 'sandbox' }, '支付环境已更新，请确认最新提示后再试。', 0],
  ['test funds', { 'provider-capability': TEST, checkout: open }, { route: 'sandbox' }, '承制订单已支付。', 0],
  ['no test funds', {}, { route: 'sandbox' }, '当前沙箱暂不可用，未完成支付。', 0],
  ['a closed wallet', { 'provider-capability': TEST }, {}, '当前暂未开放微信承制支付。', 0],
  [
    'a price that changed',
    { checkout: refusal(409, 'payment_amount_mismatch') },
    {},
    '价格已更新，请刷新页面核对后再支付。',
    0,
  ],
  [
    'money of friends that is gone',
    { checkout: refusal(409, 'support_quote_expired') },
    {},
    '本单使用的赞助已到期，请重新报价。',
    0,
  ],
  ["somebody else's order", { checkout: GONE, o: GONE }, {}, '这笔承制订单已不可访问。', 0],
  ['a payment that is gone, but not its order', { checkout: GONE, o: open }, {}, '承制支付未被受理，未完成支付。', 0],
  ['a refusal of its own kind', { checkout: refusal(409, 'story_frozen') }, {}, '承制支付未被受理，未完成支付。', 0],
  ['an earlier payment in doubt', { checkout: refusal(409, 'payment_result_unknown') }, {}, UNCLEAR, 0],
  ['a server that is too busy', { checkout: refusal(429, 'rate_limited') }, {}, '承制支付未被受理，未完成支付。', 0],
  ['a lost answer', { checkout: new Error('lost') }, {}, UNCLEAR, 0],
  ['a lost check', { reconcile: new Error('lost') }, {}, UNCLEAR, 1],
  ['money that went back', { reconcile: { ...open, state: 'refunded' } }, {}, UNCLEAR, 1],
  ['a film that is made, and a silent provider', { reconcile: DOWN, o: FILMED }, {}, '承制订单已支付。', 1],
  ['a silent provider, and an order that is gone', { reconcile: DOWN, o: GONE }, {}, UNCLEAR, 1],
]
it.each(cases)('pays for a production: %s', async (_name, server, request, message, times) => {
  Object.assign(answers, server)
  expect(await pay(request)).toMatchObject({ message })
  expect(opened).toBe(times)
})

it('asks the server also when paying has hidden the page', async () => {
  let isActive = true
  // Leaves the page at the moment the wallet opens. The result must still come from the server's
  // check, since the money may have moved by then.
  onPay = () => (isActive = false)
  expect(await pay({ isActive: () => isActive })).toMatchObject({ ok: true, state: 'paid' })
})

it('opens no wallet for somebody who has left', async () => {
  expect(await pay({ isActive: () => false })).toMatchObject({ message: '页面已离开，请查询订单状态。' })
  // One request has gone out before the page is found to be left, and nothing after it.
  expect([opened, asked.length]).toEqual([0, 1])
})

it('confirms an order that costs nothing, without asking who takes payments', async () => {
  // The checkout leaves the order unpaid, so the success can come only from the check that
  // follows.
  answers.checkout = open
  expect(await pay({ route: 'none', expectedAmountMinor: 0 })).toMatchObject({ ok: true })
  expect(asked).toEqual([
    ['checkout', { channel: 'none', expectedAmountMinor: 0 }],
    ['reconcile', undefined],
  ])
})

it.each([
  ['wechat', {}],
  ['sandbox', { 'provider-capability': TEST, checkout: open }],
] as const)('remembers that an order may have been paid until its check is answered: %s', async (route, server) => {
  // The lost check leaves the payment in doubt, even on the sandbox route, where no wallet opens.
  // An answered check ends the doubt, although it says that the order is unpaid.
  Object.assign(answers, server, { reconcile: new Error('lost') })
  await pay({ route })
  expect(mayBePaid('o')).toBe(true)
  answers.reconcile = open
  await pay({ route })
  expect(mayBePaid('o')).toBe(false)
})

it.each([
  ['that it is refused', 'payment_amount_mismatch', false],
  ['without a reason', undefined, false],
  ['that the same one is still at work', 'idempotency_key_in_use', true],
])('tells a check that has failed from one that is refused: %s', async (_name, serverCode, hasFailed) => {
  // The status is 409 in each case, so the server code alone decides. A key still in use means
  // that an earlier check hasn't finished, and the order stays marked as one that may be paid.
  answers.reconcile = new ApiClientError('conflict', '', { status: 409, serverCode })
  answers.o = open
  await pay()
  expect(mayBePaid('o')).toBe(hasFailed)
})

it('takes wallets on an iPhone, too', async () => {
  system = 'iOS'
  expect(await pay()).toMatchObject({ ok: true })
})
