/*
 * Lets the phone list the point packages, begin an attempt, ask how it went and hand in a
 * transaction id. The token from the attempts POST ties these together: a transaction that carries
 * it as userName is the one that the GET finds. Both that GET and the verify route end in
 * settlePurchase, so whichever comes first credits the points and the other gets the same order.
 * The dev tool only records transactions and credits nothing by itself.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { accountTokenOf, beginAttempt, productIdOf, settlePurchase } from './store-purchases'

const ROOT = '/api/v1/apple-iap'

/** Points that are sold by the phone's own store. */
export const storeRoutes: Routes = {
  [`GET ${ROOT}/products`]: signedIn(({ world, account }) =>
    success({
      appAccountToken: accountTokenOf(world, account.userId),
      // The phone lists them in this order, the smallest first.
      items: [...world.finance.packages]
        .sort((one, other) => one.priceCnyMinor - other.priceCnyMinor)
        .map((offer) => ({ productId: productIdOf(offer), points: offer.pointsGranted })),
      environment: 'Sandbox',
      purchaseAttempts: true,
    }),
  ),
  [`POST ${ROOT}/attempts`]: signedIn(({ world, account, body }) => {
    const { productId } = checked(v.object({ productId: nonEmpty }), body)
    return success({ appAccountToken: beginAttempt(world, account.userId, productId) })
  }),
  /** The store tells of a purchase by itself, also when the phone never does. */
  [`GET ${ROOT}/attempts/:token`]: signedIn(({ world, account, params }) => {
    const token = decodeURIComponent(params.token ?? '').toLowerCase()
    const { storeTokens, storeTransactions } = world.finance
    const attempt = storeTokens.get(token)
    // An account's lasting token is refused like an unknown one, since it belongs to no single
    // attempt.
    if (!attempt?.isAttempt || attempt.ownerId !== account.userId) throw new Refusal(404, 'apple_attempt_not_found')
    const transaction = storeTransactions.find(({ userName }) => userName.toLowerCase() === token)
    // This GET does more than read: once a transaction carries the token, asking makes the order
    // and credits the points.
    return success(transaction ? settlePurchase(world, account.userId, transaction) : { finishTransaction: false })
  }),
  [`POST ${ROOT}/transactions/verify`]: signedIn(({ world, account, body }) => {
    const { transactionId } = checked(v.object({ transactionId: nonEmpty }), body)
    const transaction = world.finance.storeTransactions.find((one) => one.transactionId === transactionId)
    return success(settlePurchase(world, account.userId, transaction))
  }),
}

/** What the store has sold. */
export const storeTools: Routes = {
  'POST /dev/store-transactions': ({ world, body }) => {
    const transaction = checked(
      v.strictObject({ transactionId: nonEmpty, productId: nonEmpty, userName: nonEmpty }),
      body,
    )
    const { storeTransactions } = world.finance
    // The first entry for a transaction id wins. A repeat changes nothing, even with another
    // product or userName, and still gets a success.
    if (!storeTransactions.some(({ transactionId }) => transactionId === transaction.transactionId)) {
      storeTransactions.push(transaction)
    }
    return success({})
  },
}
