// @vitest-environment node
import { expect, it } from 'vitest'
import { decodePaymentCapability } from '@/features/wallet/payments/payment-capability'
import { decodePointOrder, type PointOrder } from '@/features/wallet/payments/point-order'
import { describePointOrder } from '@/features/wallet/payments/point-order-status'
import { isWechatOrderInfo } from '@/features/wallet/payments/wallet-hand-off'
import { openBackEnd } from '../../tests/support/back-end'

type Answer = Record<string, unknown>

/**
 * Signs somebody in, places one order and returns helpers bound to it. Each call gets a new back
 * end unless one is passed, so two people can only meet in the same world when they share
 * `service`.
 */
async function openShop(name = 'chenmo', service = openBackEnd()) {
  const { accessToken } = await service.signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  // A body makes the request a POST, which is why `change` sends an empty object rather than
  // nothing.
  const send = (path: string, body?: object) => service.ask(body ? 'POST' : 'GET', path, body, headers)
  const order = async (more: object = {}) =>
    (await send('/api/v1/point-orders', { packageId: 'points-60', idempotencyKey: 'one-wish', ...more })) as Answer
  const { orderId } = await order()
  const change = (step: string, body: object = {}) => send(`/api/v1/point-orders/${String(orderId)}/${step}`, body)
  return {
    service,
    order,
    orderId,
    change,
    send,
    // These defaults match the order for 60 points, which costs 600. A test overrides just the
    // field that it wants to be wrong.
    checkOut: (body: object = {}) =>
      change('checkout', { channel: 'wechat', expectedFundsScope: 'real', expectedAmountMinor: 600, ...body }),
    /** How the app understands the order. */
    async read(): Promise<PointOrder> {
      // Reading through the app's own decoder makes a test fail when the answer no longer has the
      // shape that the app accepts.
      const decoded = decodePointOrder(await send(`/api/v1/point-orders/${String(orderId)}`))
      if (!decoded.ok) throw new Error(decoded.message)
      return decoded.data
    },
    async phase(): Promise<string> {
      return describePointOrder(await this.read()).phase
    },
    // Acts as the other app: it records the outcome at the provider and doesn't ask for the order
    // to be reconciled. Without an id, it pays the payment that the order has at that moment.
    async pay(isPaid = true, paymentId?: string | null): Promise<unknown> {
      const { paymentId: own } = await this.read()
      return service.ask('POST', '/dev/payments', { paymentId: paymentId ?? own, isPaid })
    },
    points: async () => ((await send('/api/v1/points/balance')) as { availableMinor: number }).availableMinor,
  }
}

it('makes one order of one wish, one payment of one method, and one credit of one payment', async () => {
  const shop = await openShop()
  expect(await shop.order()).toMatchObject({ orderId: shop.orderId, state: 'created', pointsGranted: false })
  // A refusal comes back as its code, so it can be compared with a plain string.
  expect(await shop.order({ packageId: 'points-300' })).toBe('idempotency_key_reused')
  // The second call finds an open payment of the same method and gets that one, not a second
  // payment.
  const [first, again] = (await Promise.all([shop.checkOut(), shop.checkOut()])) as Answer[]
  expect(again?.paymentId).toBe(first?.paymentId)
  expect(isWechatOrderInfo((first?.clientAction as Answer | undefined)?.orderInfo)).toBe(true)
  expect(await shop.phase()).toBe('awaiting_payment')
  await shop.pay()
  // The second round finds an order that has already succeeded and returns early, so the balance
  // is 5000 + 60 and not 5120.
  for (const _time of [1, 2]) await shop.change('reconcile')
  expect([await shop.phase(), await shop.points()]).toEqual(['succeeded', 5060])
  expect(await shop.checkOut()).not.toHaveProperty('clientAction')
  expect(await shop.pay()).toBe('payment_closed')
})

it('hears of a payment by itself after 5 s', async () => {
  const shop = await openShop()
  await shop.checkOut()
  await shop.pay()
  // The provider has the money, but its word takes five seconds and reading doesn't ask for it, so
  // nothing is credited yet.
  expect([await shop.phase(), await shop.points()]).toEqual(['awaiting_payment', 5000])
  // Exactly five seconds are enough, because the wait ends as soon as the time is no longer less
  // than the outcome's time plus 5000 ms.
  await shop.service.ask('POST', '/dev/finance', { skipSeconds: 5 })
  expect([await shop.phase(), await shop.points()]).toEqual(['succeeded', 5060])
})

it('closes the payment of one method when another is chosen', async () => {
  const shop = await openShop()
  const { paymentId } = (await shop.checkOut()) as { paymentId: string }
  expect(await shop.checkOut({ channel: 'alipay' })).toMatchObject({ clientAction: { type: 'alipay_app' } })
  // Choosing the other wallet cancelled the first payment, so money can't arrive through both.
  expect(await shop.pay(true, paymentId)).toBe('payment_closed')
  // A wish that names the old payment gets no client action, as the order now has another one that
  // this buyer's screen doesn't know.
  expect(await shop.checkOut({ expectedPaymentId: paymentId })).not.toHaveProperty('clientAction')
  await shop.pay()
  expect(await shop.change('reconcile')).toMatchObject({ state: 'succeeded', paymentChannel: 'alipay' })
})

it.each([
  ['nobody has paid', false, 'cancelled', 5000],
  ['it was paid meanwhile', true, 'succeeded', 5060],
])('looks for money before it cancels or ends an order: %s', async (_name, isPaid, phase, points) => {
  // Both endings run on one back end but with different people, so each begins with an untouched
  // order and 5000 points.
  const service = openBackEnd()
  for (const ending of ['cancel', 'time']) {
    const shop = await openShop(ending === 'cancel' ? 'chenmo' : 'xiaoman', service)
    const { paymentId: expectedPaymentId } = (await shop.checkOut()) as { paymentId: string }
    if (isPaid) await shop.pay()
    // The limit is reached at exactly fifteen minutes. A payment made before then is still found
    // when the order is closed, which gives 5060 points instead of a cancelled order.
    if (ending === 'time') await service.ask('POST', '/dev/finance', { skipSeconds: 15 * 60 })
    else await shop.change('cancel', { expectedPaymentId, expectedFundsScope: 'real' })
    expect([await shop.phase(), await shop.points()]).toEqual([phase, points])
    // Whether it was paid or cancelled, the payment is no longer pending and takes no more money.
    expect(await shop.pay()).toBe('payment_closed')
  }
})

it.each([
  ['another price', { expectedAmountMinor: 500 }, {}, 'payment_amount_mismatch'],
  ['other funds', { expectedFundsScope: 'sandbox' }, {}, 'payment_environment_mismatch'],
  ['funds that have changed', {}, { funding: 'alipay_sandbox' }, 'payment_environment_mismatch'],
  ['a wallet that is closed', {}, { closedChannels: ['wechat'] }, 'payment_provider_unavailable'],
  [
    'a new price',
    {},
    { packages: [{ packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 700 }] },
    'payment_amount_mismatch',
  ],
])('takes no payment for %s', async (_name, wish, switches, refusal) => {
  const shop = await openShop()
  // The switches change after the order was made, so it keeps its old price and funds. In the last
  // case the wish and the order both say 600 while the package now costs 700, and the checkout is
  // refused.
  await shop.service.ask('POST', '/dev/finance', switches)
  expect(await shop.checkOut(wish)).toBe(refusal)
  // The refusal has to come before a payment is opened, or the order would keep one that its buyer
  // never agreed to.
  expect((await shop.read()).paymentId).toBe(null)
})

it('lets a failed order be paid again or replaced, once its buyer has confirmed it', async () => {
  const shop = await openShop()
  await shop.checkOut()
  await shop.pay(false)
  await shop.change('reconcile')
  expect(await shop.phase()).toBe('failed')
  const { items } = (await shop.send('/api/v1/points/ledger?kind=increase&includeFailedPurchases=true')) as Answer
  expect(items).toContainEqual(expect.objectContaining({ recordType: 'failedPurchase', orderId: shop.orderId }))

  // This id has to be read before the next checkout, which replaces the failed payment on the
  // order.
  const { paymentId } = await shop.read()
  expect(await shop.checkOut()).toBe('payment_retry_confirmation_required')
  const confirmed = { expectedRetryPackageId: 'points-60', expectedRetryPoints: 60, expectedFailedPaymentId: paymentId }
  // The first call opens a new payment. By the second the order is pending again, but it remembers
  // which payment failed, so the same confirmation is still accepted and returns the same payment.
  const [first, again] = [await shop.checkOut(confirmed), await shop.checkOut(confirmed)] as Answer[]
  expect([first?.paymentId === paymentId, again?.paymentId]).toEqual([false, first?.paymentId])
  await shop.pay(false)
  await shop.change('reconcile')

  const other = { packageId: 'points-300', idempotencyKey: 'other-wish', replacesFailedOrderId: shop.orderId }
  const seen = { expectedAmountMinor: 2800, expectedPoints: 300 }
  // The order has failed twice, and only its latest failed payment can confirm a replacement. The
  // first id is out of date, although price and points are right.
  expect(await shop.order({ ...other, ...seen, expectedFailedPaymentId: paymentId })).toBe('payment_retry_unavailable')
  const replacement = await shop.order({ ...other, ...seen, expectedFailedPaymentId: first?.paymentId })
  expect([await shop.phase(), (await shop.read()).replacementOrderId]).toEqual(['replaced', replacement.orderId])
})

it('shows and settles nobody the order of somebody else', async () => {
  const shop = await openShop()
  const stranger = await openShop('xiaoman', shop.service)
  // The empty path has no body and is read with GET; the others are POST. The code is the same as
  // for an order that doesn't exist, so a stranger can't tell the difference.
  for (const [path, body] of [[''], ['/reconcile', {}], ['/checkout', { channel: 'wechat' }]] as const) {
    expect(await stranger.send(`/api/v1/point-orders/${String(shop.orderId)}${path}`, body)).toBe(
      'point_order_not_found',
    )
  }
})

it.each([
  ['multi', 'multi'],
  ['alipay', 'alipay'],
  ['wechat', 'wechat'],
  ['alipay_sandbox', 'alipay_sandbox'],
  ['sandbox', 'sandbox'],
  ['none', 'unavailable'],
])('tells the app what may be paid with "%s"', async (funding, mode) => {
  const { send, service } = await openShop()
  // Each funding keeps its name as the mode, except that "none" is decoded as "unavailable".
  await service.ask('POST', '/dev/finance', { funding })
  expect(decodePaymentCapability(await send('/api/v1/finance/provider-capability')).mode).toBe(mode)
})

it('keeps a sample order in every state', async () => {
  const { send } = await openShop('linwan')
  const phases = ['first', 'refunded', 'replaced', 'failed', 'awaiting'].map(async (name) => {
    const order = decodePointOrder(await send(`/api/v1/point-orders/points-order-${name}`))
    // An order that can't be decoded gives false here, so the comparison below shows which sample
    // is broken.
    return order.ok && describePointOrder(order.data).phase
  })
  expect(await Promise.all(phases)).toEqual(['succeeded', 'refunded', 'replaced', 'failed', 'awaiting_payment'])
})

it('tells the same of the friends who were invited as the account does', async () => {
  const { send } = await openShop('linwan')
  const page = async (offset: number) =>
    ((await send(`/api/v1/points/rewards/referrals?limit=20&offset=${offset}`)) as { items: Answer[] }).items
  // Pages of 20 hold the 23 friends as 20 and 3, so the second offset is needed to count them all.
  const friends = [...(await page(0)), ...(await page(20))]
  const makers = friends.filter(({ generatedPromo }) => generatedPromo === true)
  const { inviteEarnedPoints } = (await send('/api/v1/points/rewards/progress')) as Answer
  // Each friend brings 20 points and one who has made a promo 10 more: 460 for the 23, plus 10 for
  // each maker.
  expect([friends.length, inviteEarnedPoints]).toEqual([23, 23 * 20 + makers.length * 10])
})

it('pays with test funds at once', async () => {
  const service = openBackEnd()
  // The funding is set before the shop opens, because an order takes its funds from the setting at
  // the moment it is made.
  await service.ask('POST', '/dev/finance', { funding: 'sandbox' })
  const shop = await openShop('chenmo', service)
  // The funds match, so it is the wallet itself that is refused: test funds have their own
  // checkout.
  expect(await shop.checkOut({ expectedFundsScope: 'sandbox' })).toBe('payment_provider_unavailable')
  expect(await shop.change('sandbox-checkout')).toMatchObject({ state: 'succeeded', fundsScope: 'sandbox' })
  expect(await shop.points()).toBe(5060)
})
