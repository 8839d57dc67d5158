/*
 * Shows the promotion packages and lets a signed-in user order one for a work, follow the order
 * and pay for it. Ordering and paying are separate calls: the order is kept first, and a payment
 * is opened only at checkout. Reads settle an order before they describe it, and reconcile does
 * the same with the asking flag set.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import type { Person } from '../../people'
import { checked } from '../../promo/checked'
import { success } from '../../replies'
import { signedIn, type Call, type Handler, type Routes } from '../../router'
import { answerOrders, requireOwnOrder } from '../order-list'
import { CHANNELS, clientActionOf } from '../payments'
import { PROMOTION_TIERS, type KeptPromotion } from './kept-promotion'
import { describePromotion, orderPromotion, payForPromotion, settlePromotion } from './promotions'

const wishSchema = v.object({
  releaseId: nonEmpty,
  packageId: nonEmpty,
  idempotencyKey: v.pipe(v.string(), v.minLength(8)),
  deferPayment: v.literal(true),
})
/**
 * The amount may be left out; payForPromotion then takes the price of the tier as the expected
 * one.
 */
const checkoutSchema = v.object({
  channel: v.picklist([...CHANNELS, 'sandbox']),
  expectedFundsScope: v.optional(v.string()),
  expectedAmountMinor: v.optional(v.pipe(v.number(), v.safeInteger())),
})

type PromotionCall = Call & { account: Person; order: KeptPromotion }
/**
 * Looks the order up with the caller's user id before the handler runs, so the handlers work on
 * the user's own orders.
 */
const inPromotion = (handler: Handler<PromotionCall>): Handler =>
  signedIn((call) => {
    const order = requireOwnOrder(call.world.finance.promotions, call.account.userId, call.params.orderId)
    return handler({ ...call, order })
  })

const ORDERS = '/api/v1/promotion-orders'

export const promotionRoutes: Routes = {
  'GET /api/v1/promotion-packages': signedIn(() =>
    success({ items: PROMOTION_TIERS.map(({ label: _label, ...tier }) => tier), promotionPaymentEnabled: true }),
  ),
  [`POST ${ORDERS}`]: signedIn(({ world, account, body }) =>
    success(describePromotion(orderPromotion(world, account.userId, checked(wishSchema, body)))),
  ),
  [`GET ${ORDERS}`]: signedIn(({ world, account, url }) => {
    const own = world.finance.promotions.filter(({ ownerId }) => ownerId === account.userId)
    return answerOrders(own, url, (order) => describePromotion(settlePromotion(order)))
  }),
  [`GET ${ORDERS}/:orderId`]: inPromotion(({ order }) => success(describePromotion(settlePromotion(order)))),
  [`POST ${ORDERS}/:orderId/reconcile`]: inPromotion(({ order }) =>
    success(describePromotion(settlePromotion(order, true))),
  ),
  [`POST ${ORDERS}/:orderId/checkout`]: inPromotion(({ world, order, body }) => {
    // A payment comes back only if it is to be made in a wallet. Otherwise the answer holds just
    // the order, whose state may have changed during the call.
    const payment = payForPromotion(world, order, checked(checkoutSchema, body))
    return success({ ...describePromotion(order), ...(payment && { clientAction: clientActionOf(payment) }) })
  }),
}
