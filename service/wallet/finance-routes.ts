/*
 * Serves the buying of points, from packages through orders and checkout to cancelling, and the
 * dev routes that steer it by changing the same world.finance. Bodies pass through checked, and
 * inOrder finds the order before a handler for a single one runs. Reading and reconciling put the
 * order through settleOrder before describeOrder turns it into the answer. In the dev routes a
 * tester plays the payment provider, switches what is on offer and lets time pass.
 */
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import type { Person } from '../people'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Handler, type Routes } from '../router'
import { describeCapability, FUNDINGS, type KeptPointOrder } from './finance'
import { answerOrders } from './order-list'
import { CHANNELS, clientActionOf, describePayment, payAtProvider } from './payments'
import { describeProduction } from './production/productions'
import { UNPAID_PROMOTIONS } from './promotion/kept-promotion'
import { describePromotion } from './promotion/promotions'
import { describeWithdrawal } from './withdrawals/withdrawals'
import { cancelOrder, checkOut, createOrder, describeOrder, requireOrder, settleOrder } from './point-orders'

type OrderCall = Call & { account: Person; order: KeptPointOrder }

/**
 * signedIn must be outermost, since requireOrder needs the account. The order is looked up before
 * the handler checks the body.
 */
const inOrder = (handler: Handler<OrderCall>): Handler =>
  signedIn((call) => handler({ ...call, order: requireOrder(call.world, call.account.userId, call.params.orderId) }))

const count = v.pipe(v.number(), v.safeInteger(), v.minValue(1))

/**
 * The expected values are optional; a caller that sends them states what it believes it is buying.
 */
const wishSchema = v.object({
  packageId: nonEmpty,
  idempotencyKey: v.pipe(v.string(), v.minLength(8)),
  replacesFailedOrderId: v.optional(nonEmpty),
  expectedFailedPaymentId: v.optional(nonEmpty),
  expectedAmountMinor: v.optional(count),
  expectedPoints: v.optional(count),
})

/**
 * Has no channel, because sandbox-checkout sets its own. The wallet schema below takes over these
 * entries, so a field added here is accepted by both routes.
 */
const checkoutSchema = v.object({
  expectedFundsScope: v.optional(v.string()),
  expectedAmountMinor: v.optional(count),
  expectedPaymentId: v.optional(nonEmpty),
  expectedRetryPackageId: v.optional(nonEmpty),
  expectedRetryPoints: v.optional(count),
  expectedFailedPaymentId: v.optional(nonEmpty),
})
const walletCheckoutSchema = v.object({ channel: v.picklist(CHANNELS), ...checkoutSchema.entries })

const cancelSchema = v.object({ expectedPaymentId: nonEmpty, expectedFundsScope: nonEmpty })

const ONE = '/api/v1/point-orders/:orderId'

export const financeRoutes: Routes = {
  'GET /api/v1/finance/provider-capability': signedIn(({ world }) => success(describeCapability(world.finance))),
  'GET /api/v1/point-packages': signedIn(({ world }) => success({ items: world.finance.packages })),
  'POST /api/v1/point-orders': signedIn(({ world, account, body }) =>
    success(describeOrder(createOrder(world, account.userId, checked(wishSchema, body)))),
  ),
  'GET /api/v1/point-orders': signedIn(({ world, account, url }) => {
    // Filtered before paging, so a cursor that names somebody else's order isn't found and is
    // refused.
    const own = world.finance.orders.filter(({ ownerId }) => ownerId === account.userId)
    // answerOrders cuts out the page before it calls this, so only the orders shown are settled.
    return answerOrders(own, url, (order) => describeOrder(settleOrder(world, order)))
  }),
  [`GET ${ONE}`]: inOrder(({ world, order }) => success(describeOrder(settleOrder(world, order)))),
  [`POST ${ONE}/reconcile`]: inOrder(({ world, order }) => success(describeOrder(settleOrder(world, order, true)))),
  [`POST ${ONE}/checkout`]: inOrder(({ world, order, body }) => {
    const { channel, ...wish } = checked(walletCheckoutSchema, body)
    const payment = checkOut(world, order, channel, wish)
    // Without a payment the spread adds nothing, and the answer has no clientAction.
    return success({ ...describeOrder(order), ...(payment && { clientAction: clientActionOf(payment) }) })
  }),
  [`POST ${ONE}/sandbox-checkout`]: inOrder(({ world, order, body }) => {
    const payment = checkOut(world, order, 'test-funds', checked(checkoutSchema, body))
    // Nobody has to confirm test funds in another app, so the payment is made at once and the
    // order settled right after, for the answer to show the result.
    if (payment) payAtProvider(payment, true)
    return success(describeOrder(settleOrder(world, order, true)))
  }),
  [`POST ${ONE}/cancel`]: inOrder(({ world, order, body }) => {
    const { expectedPaymentId, expectedFundsScope } = checked(cancelSchema, body)
    cancelOrder(world, order, expectedPaymentId, expectedFundsScope)
    // Describes the same object that cancelOrder was given, so it relies on changes being made in
    // place.
    return success(describeOrder(order))
  }),
  'GET /api/v1/payments/:paymentId': signedIn(({ world, account, params }) => {
    // The owner is part of the search: somebody else's payment gives the same 404 as an unknown
    // one.
    const payment = world.finance.payments.find(
      ({ paymentId, ownerId }) => paymentId === params.paymentId && ownerId === account.userId,
    )
    if (!payment) throw new Refusal(404, 'payment_not_found')
    return success(describePayment(payment))
  }),
}

/**
 * Strict, so a misspelt switch is refused instead of being ignored. Switches left out keep their
 * present value, and skipSeconds falls back to 0.
 */
const switchesSchema = v.strictObject({
  funding: v.optional(v.picklist(FUNDINGS)),
  closedChannels: v.optional(v.array(v.picklist(CHANNELS))),
  /** What is sold from now on. */
  packages: v.optional(v.array(v.object({ packageId: nonEmpty, pointsGranted: count, priceCnyMinor: count }))),
  keepsOrdersCreated: v.optional(v.boolean()),
  isProviderSilent: v.optional(v.boolean()),
  /** Every step dearer than the one before. */
  pricingRevision: v.optional(count),
  unpaidPromotions: v.optional(v.picklist(UNPAID_PROMOTIONS)),
  /** Lets so much time pass for everything that was ordered. */
  skipSeconds: v.optional(v.pipe(v.number(), v.minValue(0)), 0),
})

export const financeTools: Routes = {
  'GET /dev/finance': ({ world }) => {
    // Needs no account and covers all owners, which is why ownerId is put in front of most
    // descriptions.
    const { funding, closedChannels, packages, orders, payments, productions, promotions, withdrawals } = world.finance
    return success({
      funding,
      closedChannels,
      packages,
      orders: orders.map((order) => ({ ownerId: order.ownerId, ...describeOrder(order) })),
      payments: payments.map(describePayment),
      productions: productions.map((order) => ({ ownerId: order.ownerId, ...describeProduction(order) })),
      promotions: promotions.map((order) => ({ ownerId: order.ownerId, ...describePromotion(order) })),
      withdrawals: withdrawals.map((one) => ({ refusal: one.refusal, ...describeWithdrawal(one) })),
    })
  },
  'POST /dev/finance': ({ world, body }) => {
    // skipSeconds is taken out first, because the rest is copied onto world.finance as it stands.
    const { skipSeconds, ...switches } = checked(switchesSchema, body)
    const finance = Object.assign(world.finance, switches)
    const { orders, payments, sponsorships, productions, promotions, withdrawals } = finance
    const all = [...orders, ...payments, ...sponsorships, ...productions, ...promotions, ...withdrawals]
    // Nothing waits; the records are made older instead. Skipping 61 seconds moves createdAtMs
    // back by 61,000.
    for (const one of all) one.createdAtMs -= skipSeconds * 1000
    // Later moments must move by the same amount, or the time between ordering and confirming
    // would change. Orders not yet confirmed have nothing to move.
    for (const one of productions) if (one.confirmedAtMs) one.confirmedAtMs -= skipSeconds * 1000
    for (const { outcome } of payments) if (outcome) outcome.atMs -= skipSeconds * 1000
    return success({})
  },
  /** What the other app tells the provider. */
  'POST /dev/payments': ({ world, body }) => {
    const { paymentId, isPaid } = checked(v.object({ paymentId: nonEmpty, isPaid: v.boolean() }), body)
    // Found by its id alone, since it is the provider that speaks here and not the buyer.
    const payment = world.finance.payments.find((one) => one.paymentId === paymentId)
    if (!payment) throw new Refusal(404, 'payment_not_found')
    payAtProvider(payment, isPaid)
    return success({})
  },
}
