/*
 * Checks the package list, the creation of an order and its checkout against a faked API client
 * and a faked app shell. Each request is answered from `answers` by the last part of its path, so
 * a test changes one entry to change the server. `asked` records the requests in order and
 * `opened` counts the wallets launched, which shows where nothing was sent or opened. All three
 * start afresh before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { checkoutPromotionOrder } from './promotion-checkout'
import { createPromotionOrder, listPromotionPackages } from './promotion-orders'

let answers: Record<string, unknown>
let asked: [name: string, body: unknown][]
let opened: number

const ALIPAY = {
  mode: 'alipay_sandbox',
  provider: 'alipay',
  clientAction: 'alipay_app',
  paymentEnabled: true,
  fundsScope: 'sandbox',
  zeroRealFunds: true,
  withdrawalEnabled: true,
}
/**
 * Names no provider and no funds scope. It goes with the `sandbox` route, which opens no wallet.
 */
const TEST = { mode: 'sandbox', paymentEnabled: true }
const reserved = { orderId: 'o', state: 'reserved' }
const paid = { orderId: 'o', state: 'paid' }
const clientAction = { type: 'alipay_app', fundsScope: 'sandbox', orderString: 'signed' }
const refusal = (status: number, serverCode: string): Error =>
  new ApiClientError('conflict', 'no', { status, serverCode })

beforeEach(() => {
  asked = []
  opened = 0
  answers = { 'provider-capability': ALIPAY, checkout: { ...reserved, clientAction }, reconcile: paid }
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async (path, options) => {
    const name = path.split('/').at(-1) ?? ''
    asked.push([name, options?.body && JSON.parse(String(options.body))])
    // Looked up when the request comes, so a test may still change `answers` after this setup. An
    // Error is thrown as a failed request would be.
    const data = answers[name]
    if (data instanceof Error) throw data
    return { data, status: 200, requestId: '1', headers: new Headers() }
  })
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family: 'app', osName: 'Android' }) },
      wallets: {
        providers: async () => ['alipay', 'wxpay'],
        async pay() {
          opened += 1
          // The wallet says no while `reconcile` says paid by default, so a message of success can
          // only come from asking the server.
          return { resultStatus: '6001' }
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

const tier = (packageId: string, priceCnyMinor: unknown, exposureCommitment: unknown = 300) => ({
  packageId,
  priceCnyMinor,
  exposureCommitment,
})

it('offers what can be bought, the cheapest first', async () => {
  // Each entry breaks one rule: a blank id, a price of 0, a price of 9.5, an exposure of 0, and no
  // object at all. They are left out without spoiling the list. Of the rest, `b` stays before `c`
  // because both cost 900 and the sort is stable.
  const broken = [tier(' ', 100), tier('free', 0), tier('half', 9.5), tier('unseen', 100, 0), null]
  answers['promotion-packages'] = { items: [tier('b', 900), ...broken, tier('a', 100), tier('c', 900)] }
  const { packages, paymentEnabled } = await listPromotionPackages()
  expect([packages.map(({ id }) => id), paymentEnabled]).toEqual([['a', 'b', 'c'], false])
  // No data at all reads as an empty list, but `items` of the wrong type must throw.
  answers['promotion-packages'] = undefined
  expect(await listPromotionPackages()).toEqual({ packages: [], paymentEnabled: false })
  answers['promotion-packages'] = { items: 'none' }
  await expect(listPromotionPackages()).rejects.toThrow('Invalid type')
})

const wish = { releaseId: 'r', packageId: 'p', idempotencyKey: 'promo-app-1' }

// An undefined kind stands for success. Answers repeat `wish` because an order counts as one's own
// only when release, package and key all match; the third row differs in the package alone.
it.each<[name: string, answer: unknown, kind: string | undefined, message: string]>([
  ['made', { ...wish, ...reserved }, undefined, '助推订单已创建并预留积分。'],
  ['found again, paid and wrapped', { data: { ...wish, ...paid } }, undefined, '助推订单已支付。'],
  ['for another package', { ...wish, ...reserved, packageId: 'x' }, 'unknown', '助推订单结果无法确认，未展示成功。'],
  ['in a new state', { ...wish, orderId: 'o', state: 'submitted' }, 'unknown', '助推订单状态：submitted。'],
  [
    'that nobody can carry out',
    { ...wish, orderId: 'o', state: 'provider_unavailable' },
    'provider-unavailable',
    '助推订单已保留积分；曝光 Provider 不可用，未伪造曝光。',
  ],
  ['whose answer was lost', new Error('lost'), 'unknown', '助推订单创建失败，未展示曝光成功。'],
  ['that was refused', refusal(422, 'promotion_release_invalid'), 'invalid', '助推订单创建失败，未展示曝光成功。'],
  ['that broke the server', refusal(503, 'down'), 'unknown', '助推订单创建失败，未展示曝光成功。'],
])('says what became of an order: %s', async (_name, answer, kind, message) => {
  answers['promotion-orders'] = answer
  const made = await createPromotionOrder({ ...wish, deferPayment: true })
  expect([made.ok ? undefined : made.kind, made.message]).toEqual([kind, message])
})

it('sends no order that lacks something', async () => {
  // Nine characters, but seven once trimmed, which is below the minimum of eight. The empty
  // `asked` shows that the check comes before the request.
  const short = await createPromotionOrder({ ...wish, idempotencyKey: ' 1234567 ', deferPayment: true })
  expect([short, asked]).toMatchObject([{ kind: 'invalid', message: '助推请求信息不完整。' }, []])
})

const UNCLEAR = '支付结果暂未确认，请查询订单状态。'
it.each<[name: string, server: object, route: 'alipay' | 'wechat' | 'sandbox', told: string, opened: number]>([
  ['a wallet that says no, and a server that says yes', {}, 'alipay', '上热门订单已支付。', 1],
  ['a server that still waits', { reconcile: reserved }, 'alipay', UNCLEAR, 1],
  [
    'an answer within an answer',
    { checkout: { data: { ...reserved, clientAction } } },
    'alipay',
    '上热门订单已支付。',
    1,
  ],
  ['a wallet that takes no test funds', {}, 'wechat', '当前暂未开放支付宝上热门支付。', 0],
  ['test funds', { 'provider-capability': TEST, checkout: reserved }, 'sandbox', '上热门订单已支付。', 0],
  [
    'nobody to carry it out',
    { checkout: { orderId: 'o', state: 'provider_unavailable' } },
    'alipay',
    '上热门服务暂不可用，未完成支付。',
    0,
  ],
  [
    'another price',
    { checkout: refusal(409, 'payment_amount_mismatch') },
    'alipay',
    '价格已更新，请刷新页面核对后再支付。',
    0,
  ],
])('pays for a promotion: %s', async (_name, server, route, message, times) => {
  // Replaces whole entries and leaves the others. Where only `checkout` changes, `reconcile` would
  // still say paid, so a message of "not paid" shows that the checkout's answer settled it.
  Object.assign(answers, server)
  expect(await checkoutPromotionOrder({ ended: null, orderId: 'o', route })).toMatchObject({ message })
  expect(opened).toBe(times)
})

it('takes no real money', async () => {
  const real = { ...ALIPAY, mode: 'alipay', fundsScope: 'real', zeroRealFunds: false }
  answers['provider-capability'] = real
  expect(await checkoutPromotionOrder({ ended: null, orderId: 'o', route: 'alipay' })).toMatchObject({
    kind: 'blocked_by_env',
  })
  // The buyer was told of test funds but the server now names real ones, so the message speaks of
  // the change instead of the block.
  const changed = await checkoutPromotionOrder({
    ended: null,
    orderId: 'o',
    route: 'alipay',
    expectedFundsScope: 'sandbox',
  })
  expect(changed.message).toBe('支付环境已更新，请确认最新提示后再试。')
  // One read of the capability for each attempt and no `checkout`: both ended before the order was
  // touched.
  expect(asked.map(([name]) => name)).toEqual(['provider-capability', 'provider-capability'])
})
