/*
 * Maps the HTTP calls for production quotes and orders to the functions that price, create,
 * settle, pay for and cancel them. Request bodies are checked against a schema first, and calls on
 * one order first look it up among the orders of the signed-in account. Reads settle an order
 * before they describe it, so the answer reflects what is known of its payment by then.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { inCreation } from '../../creation/creation-call'
import type { Person } from '../../people'
import { checked } from '../../promo/checked'
import { Refusal, success } from '../../replies'
import { signedIn, type Call, type Handler, type Routes } from '../../router'
import { answerOrders, requireOwnOrder } from '../order-list'
import { CHANNELS, clientActionOf } from '../payments'
import type { KeptProduction } from './kept-production'
import {
  cancelProduction,
  describeProduction,
  orderProduction,
  payForProduction,
  settleProduction,
} from './productions'
import { quoteStory, requireProducedStory } from './quotes'

/**
 * Zero has to pass, because a quote whose deductions cover the whole price costs 0.
 */
const amount = v.pipe(v.number(), v.safeInteger(), v.minValue(0))
const fundsScope = v.picklist(['real', 'sandbox'])

const wishSchema = v.object({
  buyerId: nonEmpty,
  sourceVersionId: nonEmpty,
  packageId: nonEmpty,
  quoteToken: nonEmpty,
  idempotencyKey: v.pipe(v.string(), v.minLength(8)),
  expectedFundsScope: fundsScope,
  expectedAmountMinor: amount,
  deferPayment: v.literal(true),
})
/**
 * 'none' is the channel for an order that costs nothing; payForProduction refuses it at any other
 * price.
 */
const checkoutSchema = v.object({
  channel: v.picklist([...CHANNELS, 'sandbox', 'none']),
  expectedFundsScope: v.optional(fundsScope),
  expectedAmountMinor: amount,
})
const cancelSchema = v.object({ reason: nonEmpty, expectedState: v.literal('awaiting_payment') })

type ProductionCall = Call & { account: Person; order: KeptProduction }
/**
 * Adds the order named in the path to the call. It is looked up with the caller's user id, so the
 * handlers need no ownership check of their own.
 */
const inProduction = (handler: Handler<ProductionCall>): Handler =>
  signedIn((call) => {
    const order = requireOwnOrder(call.world.finance.productions, call.account.userId, call.params.orderId)
    return handler({ ...call, order })
  })

const ORDERS = '/api/v1/production-orders'

export const productionOrderRoutes: Routes = {
  'GET /api/v1/production-quotes': inCreation(({ world, creation, account, url }) => {
    const versionId = url.searchParams.get('sourceVersionId') ?? ''
    const story = requireProducedStory(creation, account.userId, versionId)
    return success(quoteStory(world, account.userId, story).answer)
  }),
  [`POST ${ORDERS}`]: inCreation(({ world, creation, account, body }) => {
    // buyerId is only compared with the account and then dropped; the owner of the order is taken
    // from the signed-in account.
    const { buyerId, ...wish } = checked(wishSchema, body)
    if (buyerId !== account.userId) throw new Refusal(422, 'invalid_buyer', '下单账号无效')
    return success(describeProduction(orderProduction(world, creation, account.userId, wish)))
  }),
  [`GET ${ORDERS}`]: signedIn(({ world, account, url }) => {
    const own = world.finance.productions.filter(({ ownerId }) => ownerId === account.userId)
    return answerOrders(own, url, (order) => describeProduction(settleProduction(world, order)))
  }),
  [`GET ${ORDERS}/by-idempotency`]: signedIn(({ world, account, url }) => {
    // A missing parameter gives null, which equals no stored key, so it ends in the same 404 as an
    // unknown key.
    const key = url.searchParams.get('idempotencyKey')
    const order = world.finance.productions.find((one) => one.ownerId === account.userId && one.key === key)
    if (!order) throw new Refusal(404, 'order_not_found', '订单不存在')
    return success({ orderId: order.orderId })
  }),
  [`GET ${ORDERS}/:orderId`]: inProduction(({ world, order }) =>
    success(describeProduction(settleProduction(world, order))),
  ),
  [`POST ${ORDERS}/:orderId/reconcile`]: inProduction(({ world, order }) =>
    success(describeProduction(settleProduction(world, order, true))),
  ),
  [`POST ${ORDERS}/:orderId/checkout`]: inProduction(({ world, order, body }) => {
    // No payment comes back when nothing is left to do in a wallet, and clientAction is then left
    // out of the answer.
    const payment = payForProduction(world, order, checked(checkoutSchema, body))
    return success({ ...describeProduction(order), ...(payment && { clientAction: clientActionOf(payment) }) })
  }),
  [`POST ${ORDERS}/:orderId/cancel`]: inProduction(({ world, order, body }) => {
    cancelProduction(world, order, checked(cancelSchema, body).reason)
    return success(describeProduction(order))
  }),
}
