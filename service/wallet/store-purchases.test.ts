// @vitest-environment node
import { expect, it } from 'vitest'
import { decodePointOrder } from '@/features/wallet/payments/point-order'
import { describePointOrder } from '@/features/wallet/payments/point-order-status'
import { openBackEnd } from '../../tests/support/back-end'

type Answer = Record<string, unknown>

/**
 * Passing a service lets a second account look at the same store transactions as the first.
 */
async function openStore(name = 'chenmo', service = openBackEnd()) {
  const { accessToken } = await service.signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  // A refusal arrives as its bare code, which the tests compare with toBe in spite of the type.
  const send = async (path: string, body?: object) =>
    (await service.ask(body ? 'POST' : 'GET', `/api/v1/${path}`, body, headers)) as Answer
  return {
    service,
    send,
    verify: (transactionId: string) => send('apple-iap/transactions/verify', { transactionId }),
    // Records a sale at the store without telling the wallet, so nothing is credited until
    // somebody asks about it.
    sell: (transactionId: string, userName: unknown) =>
      service.ask('POST', '/dev/store-transactions', { transactionId, userName, productId: 'tavlo.points.60' }),
    points: async () => (await send('points/balance')).availableMinor,
  }
}

it('credits a purchase once, whoever tells of it first and however often', async () => {
  const { send, sell, verify, points } = await openStore()
  const { appAccountToken } = await send('apple-iap/attempts', { productId: 'tavlo.points.60' })
  const attempt = () => send(`apple-iap/attempts/${String(appAccountToken)}`)
  // Nothing has been sold yet, so the app must not finish a transaction.
  expect(await attempt()).toEqual({ finishTransaction: false })
  expect(await verify('t1')).toBe('apple_transaction_not_found')
  // The store may send the token in capitals, and it still has to lead to the same account.
  await sell('t1', String(appAccountToken).toUpperCase())
  // Asking about the attempt is enough to find the sale and credit it, without a call to verify.
  const settled = await attempt()
  expect(settled).toMatchObject({ finishTransaction: true, state: 'delivered', transactionId: 't1' })
  for (const _time of [1, 2]) expect(await verify('t1')).toMatchObject({ orderId: settled.orderId })
  // 5000 to begin with and 60 once; if both later calls had credited again it would be 5180.
  expect(await points()).toBe(5060)

  const order = decodePointOrder(await send(`point-orders/${String(settled.orderId)}`))
  expect(order).toMatchObject({ data: { paymentChannel: 'apple', appleTransaction: { price: 6000, currency: 'CNY' } } })
  // If decoding failed this would be false, which is not 'succeeded', so the test would fail here
  // too.
  expect(order.ok && describePointOrder(order.data).phase).toBe('succeeded')
})

it('credits nobody with what another account has bought', async () => {
  const buyer = await openStore()
  const stranger = await openStore('xiaoman', buyer.service)
  const { appAccountToken } = await buyer.send('apple-iap/products')
  // The token belongs to the account and stays the same between calls, or a sale made with the
  // earlier one could not be matched.
  expect((await buyer.send('apple-iap/products')).appAccountToken).toBe(appAccountToken)
  await buyer.sell('t1', appAccountToken)
  expect(await stranger.verify('t1')).toBe('apple_transaction_not_found')
  // The refused call credits neither of them, and the sale stays unclaimed until the buyer
  // verifies it.
  expect([await stranger.points(), await buyer.points()]).toEqual([5000, 5000])
  // The stranger's attempt has not used the transaction up.
  expect(await buyer.verify('t1')).toMatchObject({ state: 'delivered' })
  expect(await buyer.points()).toBe(5060)
  expect(await stranger.send('apple-iap/attempts', { productId: 'gone' })).toBe('apple_product_unavailable')
})
