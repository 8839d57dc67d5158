// @vitest-environment node
import { expect, it } from 'vitest'
import { openBackEnd } from '../../tests/support/back-end'
import { findSamplePerson } from '../people'

/**
 * Describes successes only. A refusal comes back as its bare code, which is why the tests compare
 * some answers with a string.
 */
type Answer = Record<string, unknown> & {
  items: Record<string, unknown>[]
  orderId: string
  withdrawalId: string
}

/**
 * The default is evaluated at each call, so openBackEnd is called anew unless a service is handed
 * in.
 */
async function openCreator(name = 'linwan', service = openBackEnd()) {
  const { accessToken } = await service.signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  // The body alone decides between POST and GET, so a POST without content would still need an
  // empty object.
  const send = async (path: string, body?: object) =>
    (await service.ask(body ? 'POST' : 'GET', path, body, headers)) as Answer
  return {
    userId: findSamplePerson(name)?.userId,
    send: (path: string, body?: object) => send(`/api/v1/${path}`, body),
    dev: send,
  }
}

async function openBuyer() {
  const creator = await openCreator('heqingshan')
  const { items } = await creator.send('creator/mine-stories?productionOnly=true')
  const versionId = String(items[0]?.productionVersionId)
  // A function, so that each order asks for a current quote and the tests can look again after a
  // change.
  const quote = () => creator.send(`production-quotes?sourceVersionId=${versionId}`)
  async function order(idempotencyKey: string, more: object = {}) {
    const { sourceVersionId, fundsScope, items: offers } = await quote()
    const { packageId, quoteToken, priceCnyMinor } = offers[0] ?? {}
    const price = { expectedFundsScope: fundsScope, expectedAmountMinor: priceCnyMinor, deferPayment: true }
    const wish = { buyerId: creator.userId, sourceVersionId, packageId, quoteToken, idempotencyKey }
    // Spread last, so that a test can put a stale or wrong value in place of the one just quoted.
    return creator.send('production-orders', { ...wish, ...price, ...more })
  }
  return { ...creator, quote, order }
}

it('makes one production order of a wish, and no second one while it waits', async () => {
  const { order, quote, send } = await openBuyer()
  const first = await order('a-first-wish')
  // Repeating the key must give back the same order, while a new key is refused as long as that
  // order waits for payment.
  expect(await order('a-first-wish')).toEqual(first)
  expect(await order('another-wish')).toBe('production_payment_pending')
  expect(await quote()).toMatchObject({ pendingOrderId: first.orderId })
  const cancel = { reason: 'buyer_cancelled', expectedState: 'awaiting_payment' }
  expect(await send(`production-orders/${first.orderId}/cancel`, cancel)).toMatchObject({ state: 'cancelled' })
  // The key that was refused above works now: the refusal did not use it up, and the cancelled
  // order no longer stands in the way.
  expect(await order('another-wish')).toMatchObject({ state: 'awaiting_payment' })
})

it('lets nobody pay another price than the one that they have seen', async () => {
  const { order, dev, quote } = await openBuyer()
  // Taken before the prices change. order asks for a new quote by itself, so the old token and
  // price have to be handed over explicitly below.
  const before = await quote()
  await dev('/dev/finance', { pricingRevision: 2 })
  const { quoteToken, priceCnyMinor } = before.items[0] ?? {}
  expect(await order('a-first-wish', { quoteToken, expectedAmountMinor: priceCnyMinor })).toBe(
    'payment_amount_mismatch',
  )
  expect(await order('a-first-wish', { expectedFundsScope: 'sandbox' })).toBe('payment_environment_mismatch')
})

it('films what was paid, and cancels only what was not', async () => {
  const { order, send, dev } = await openBuyer()
  const { orderId, packageSnapshot } = await order('a-first-wish')
  const { priceCnyMinor: expectedAmountMinor } = packageSnapshot as Record<string, unknown>
  const checkout = { channel: 'alipay', expectedFundsScope: 'real', expectedAmountMinor }
  const { paymentId, clientAction } = await send(`production-orders/${orderId}/checkout`, checkout)
  expect(clientAction).toMatchObject({ type: 'alipay_app' })
  await dev('/dev/payments', { paymentId, isPaid: true })
  const cancel = { reason: 'buyer_cancelled', expectedState: 'awaiting_payment' }
  // The order is paid by now, so the state that the cancellation expects no longer holds.
  expect(await send(`production-orders/${orderId}/cancel`, cancel)).toBe('order_state_changed')
  const states = []
  // The skips add up, because each moves the kept times further back: the order is looked at after
  // 0, 61, 181 and 781 seconds.
  for (const skipSeconds of [0, 61, 120, 600]) {
    await dev('/dev/finance', { skipSeconds })
    states.push((await send(`production-orders/${orderId}`)).state)
  }
  expect(states).toEqual(['paid', 'accepted', 'in_production', 'delivered'])
})

it('promotes works for test funds alone', async () => {
  const { send, dev } = await openCreator()
  const wish = {
    releaseId: 'drama-umbrella',
    packageId: 'promotion-300',
    idempotencyKey: 'one-wish',
    deferPayment: true,
  }
  const { orderId } = await send('promotion-orders', wish)
  // The same key with another package is an error; it neither changes the first order nor quietly
  // returns it.
  expect(await send('promotion-orders', { ...wish, packageId: 'promotion-1000' })).toBe('idempotency_key_reused')
  expect(await send('promotion-orders', { ...wish, releaseId: 'drama-keys', idempotencyKey: 'two-wishes' })).toBe(
    'promotion_release_invalid',
  )
  const checkout = (channel: string) => send(`promotion-orders/${orderId}/checkout`, { channel })
  expect(await checkout('alipay')).toBe('promotion_payment_unavailable')
  // Only the funding changes here; the order that could not be paid a moment ago is the one paid
  // next.
  await dev('/dev/finance', { funding: 'sandbox' })
  expect(await checkout('sandbox')).toMatchObject({ state: 'paid', sandboxExposureSimulated: true })
})

it('pays out each request once, and remembers what it has refused', async () => {
  const { send, dev } = await openCreator()
  const wish = (clientRequestId: string, amountMinor: number, expectedFundsScope = 'real') =>
    send('withdrawals', {
      clientRequestId,
      amountMinor,
      expectedFundsScope,
      destinationType: 'wechat',
      destinationToken: 'consumer-bound-internal-intent',
    })
  // Read first, so that the check below doesn't depend on how much the sample person owns.
  const { availableMinor } = await send('withdrawals')
  const first = await wish('a-request-of-mine', 5000)
  expect(await wish('a-request-of-mine', 5000)).toEqual(first)
  // Two equal requests were sent, yet the balance has gone down by 5000 just once.
  expect(await send('withdrawals')).toMatchObject({ availableMinor: Number(availableMinor) - 5000 })
  await dev('/dev/finance', { skipSeconds: 20 })
  expect(await send(`withdrawals/${first.withdrawalId}`)).toMatchObject({ state: 'succeeded' })
  expect(await wish('a-much-too-big-one', 9_000_000)).toBe('insufficient_available')
  expect(await wish('for-other-funds-only', 5000, 'sandbox')).toBe('validation_error')
  const look = (id: string, funds: string) => send(`withdrawals/requests/${id}?funds_scope=${funds}`)
  expect(await look('a-request-of-mine', 'real')).toMatchObject({ status: 'confirmed' })
  // A refused request can be looked up afterwards and carries its errorCode in a normal answer. An
  // id never sent gets a refusal instead, so the two can be told apart.
  expect(await look('a-much-too-big-one', 'real')).toMatchObject({ errorCode: 'insufficient_available' })
  // Looked up under the funds that the request had named, not those in use.
  expect(await look('for-other-funds-only', 'sandbox')).toMatchObject({ errorCode: 'validation_error' })
  expect(await look('never-heard-of-it', 'real')).toBe('withdrawal_request_not_found')
})

it('lists orders page by page, and has one in every state', async () => {
  const { send } = await openCreator()
  const first = await send('promotion-orders?limit=20')
  const second = await send(`promotion-orders?limit=20&cursor=${String(first.nextCursor)}`)
  // The samples hold 26 promotion orders: 20 fill the first page, 6 remain, and null marks the
  // end. Adding or removing a sample changes these numbers.
  expect([first.items.length, second.items.length, second.nextCursor]).toEqual([20, 6, null])
  expect(await send('promotion-orders?cursor=gone')).toBe('invalid_cursor')
  const { items } = await send('production-orders')
  // The set drops repeated states, so this counts different states and not orders.
  expect(new Set(items.map(({ state }) => state)).size).toBe(9)
  expect((await send('point-orders')).items).toHaveLength(7)
})
