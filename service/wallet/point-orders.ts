/*
 * Takes an order for points from a buyer's wish to its end: paid, failed or cancelled. No timer
 * runs here, so an order's stored state can lag behind until a call passes it through
 * `settleOrder`. Checking out and cancelling begin with that, and so does repeating a wish that is
 * already known. Orders and payments are changed in place and shared through the world's finance
 * lists. Checks come before the changes that depend on them, so a refused wish leaves behind no
 * half-made order or payment.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../replies'
import type { World } from '../world'
import { fundsScopeOf, isOpen, isSilentAbout, orderNoOf, type KeptPointOrder, type PointPackage } from './finance'
import { closePayment, describePayment, hearOfPayment, openPayment, type Channel } from './payments'
import { accountOf } from './points-account'
import { addPoints } from './postings'

const PAYABLE_MS = 15 * 60_000

/** Brings an order up to date. Points are credited here and nowhere else, when it goes from open to paid. */
export function settleOrder({ points, finance }: World, order: KeptPointOrder, isAsking = false): KeptPointOrder {
  const { payment, state, offer, ownerId } = order
  // An order that has ended is left alone, which keeps a second call from crediting the points
  // again. A failed one comes back only through a new checkout.
  if (state !== 'created' && state !== 'pending') return order
  // The time runs from the payment if there is one, so a retry or another method starts it anew:
  // an order made at 10:00 with a payment opened at 10:10 ends at 10:25.
  const isOver = Date.now() >= (payment ?? order).createdAtMs + PAYABLE_MS
  // This has to come before the time limit is applied, so an order that the finance state is
  // silent about stays as it is, even when overdue.
  if (isSilentAbout(finance, payment, isAsking)) return order
  // Closing asks the provider first, so money paid in the last minute still leads to the credit
  // below. Only an unpaid payment ends as cancelled, and then the order does too.
  if (payment && isOver) closePayment(payment)
  else if (payment) hearOfPayment(payment, isAsking)
  if (payment?.state === 'succeeded') {
    order.state = 'succeeded'
    const reason = { operation: 'points.purchase', categoryCode: 'purchased' } as const
    addPoints(accountOf(points, ownerId), 'purchased', offer.pointsGranted, reason)
  } else if (payment?.state === 'failed') order.state = 'failed'
  else if (isOver) order.state = 'cancelled'
  return order
}

export function requireOrder({ finance }: World, ownerId: string, orderId = ''): KeptPointOrder {
  // Somebody else's order is answered like one that doesn't exist.
  const order = finance.orders.find((one) => one.orderId === decodeURIComponent(orderId) && one.ownerId === ownerId)
  if (!order) throw new Refusal(404, 'point_order_not_found', '订单不存在')
  return order
}

/**
 * The expected values matter only when a failed order is replaced; for a plain order they aren't
 * looked at.
 */
export interface OrderWish {
  packageId: string
  idempotencyKey: string
  replacesFailedOrderId?: string
  expectedFailedPaymentId?: string
  expectedAmountMinor?: number
  expectedPoints?: number
}

const priceChanged = (): Refusal => new Refusal(409, 'payment_amount_mismatch', '价格已更新')
const retryUnavailable = (): Refusal => new Refusal(409, 'payment_retry_unavailable', '原订单状态已变化')

export function createOrder(world: World, ownerId: string, wish: OrderWish): KeptPointOrder {
  const { finance } = world
  const { packageId, idempotencyKey: key, replacesFailedOrderId: replacedId } = wish
  // The key is looked up before the package, so a repeated wish finds its order even after the
  // package has been withdrawn.
  const known = finance.orders.find((order) => order.ownerId === ownerId && order.key === key)
  if (known && known.offer.packageId !== packageId) throw new Refusal(409, 'idempotency_key_reused')
  if (known) return settleOrder(world, known)
  const offer = finance.packages.find((one) => one.packageId === packageId)
  if (!offer) throw new Refusal(404, 'point_package_not_found', '积分包已下架')
  // The old order is checked before the new one is stored, so a refusal changes neither.
  const replaced = replacedId === undefined ? undefined : requireOrder(world, ownerId, replacedId)
  if (replaced) checkReplaced(replaced, offer, wish)
  const order: KeptPointOrder = {
    orderId: randomUUID(),
    orderNo: orderNoOf('PT', Date.now(), finance.orders.length),
    ownerId,
    key,
    offer,
    fundsScope: fundsScopeOf(finance),
    createdAtMs: Date.now(),
    state: 'created',
  }
  finance.orders.push(order)
  // Leaving the failed state also means that the old order can't be paid again or replaced a
  // second time.
  if (replaced) Object.assign(replaced, { state: 'cancelled', replacementOrderId: order.orderId })
  return order
}

/** Only what has failed can be replaced, by an offer that its buyer has seen. */
function checkReplaced({ state, payment }: KeptPointOrder, offer: PointPackage, wish: OrderWish): void {
  if (state !== 'failed' || payment?.paymentId !== wish.expectedFailedPaymentId) throw retryUnavailable()
  // An expectation that is left out counts as unseen, because undefined equals neither number.
  const isSeen = wish.expectedAmountMinor === offer.priceCnyMinor && wish.expectedPoints === offer.pointsGranted
  if (!isSeen) throw priceChanged()
}

/**
 * Funds and amount may be left out and then count as agreed. The confirmation of a failed payment
 * may not.
 */
export interface CheckoutWish {
  expectedFundsScope?: string
  expectedAmountMinor?: number
  expectedPaymentId?: string
  expectedRetryPackageId?: string
  expectedRetryPoints?: number
  expectedFailedPaymentId?: string
}

/**
 * Gives the payment that can be made now, or nothing when the order has ended or is being paid otherwise than its buyer
 * knows. The same wish is the same payment. Another method closes the one before.
 */
export function checkOut(world: World, order: KeptPointOrder, method: Channel | 'test-funds', wish: CheckoutWish) {
  const { finance } = world
  // Asks the provider at once instead of waiting for its word. Otherwise a payment made two
  // seconds ago would look open, and the buyer could be led to pay twice.
  settleOrder(world, order, true)
  const isOther = wish.expectedPaymentId !== undefined && wish.expectedPaymentId !== order.payment?.paymentId
  if (isOther || order.state === 'succeeded' || order.state === 'cancelled') return undefined
  checkWish(world, order, wish)
  const isTest = method === 'test-funds'
  const isOffered = isTest ? finance.funding === 'sandbox' : isOpen(finance, method)
  if (!isOffered)
    throw new Refusal(503, isTest ? 'sandbox_unavailable' : 'payment_provider_unavailable', '支付暂不可用')
  // Test payments are kept under a wallet's name, so the repeat check below works for them as
  // well.
  const channel = isTest ? 'wechat' : method
  // A failed order gets a new payment even for the same method. Its failed id is kept so that
  // `checkWish` still accepts the same confirmation when it is sent again.
  if (order.state === 'failed') order.failedPaymentId = order.payment?.paymentId
  else if (order.payment?.channel === channel) return order.payment
  else if (order.payment) closePayment(order.payment)
  const { ownerId, orderId: payableId, fundsScope, offer } = order
  const wanted = { channel, fundsScope, amountMinor: offer.priceCnyMinor }
  order.payment = openPayment({ ownerId, payableType: 'point_order', payableId, ...wanted })
  // A failed order has to become pending whatever the setting says, since `settleOrder` would skip
  // it and never credit the new payment.
  if (!finance.keepsOrdersCreated || order.state !== 'created') order.state = 'pending'
  finance.payments.push(order.payment)
  return order.payment
}

/** Nothing is paid that its buyer hasn't confirmed as it is now. */
function checkWish({ finance }: World, order: KeptPointOrder, wish: CheckoutWish): void {
  const { offer, payment, state, fundsScope, failedPaymentId } = order
  const { expectedFundsScope = fundsScope, expectedAmountMinor = offer.priceCnyMinor } = wish
  // Two things can differ: the funds in use now from those of the order, and those that the buyer
  // saw from those of the order.
  if (fundsScope !== fundsScopeOf(finance) || expectedFundsScope !== fundsScope) {
    throw new Refusal(409, 'payment_environment_mismatch', '支付环境已切换')
  }
  const offered = finance.packages.find(({ packageId }) => packageId === offer.packageId)
  const isNew = !payment || state === 'failed'
  if (expectedAmountMinor !== offer.priceCnyMinor) throw priceChanged()
  // An open payment may be finished at its old price, but a new one needs the current price. If
  // the package went from 600 to 700, or is gone, no new payment is opened.
  if (isNew && offered?.priceCnyMinor !== offer.priceCnyMinor) throw priceChanged()
  if (state === 'failed') {
    const { expectedFailedPaymentId, expectedRetryPackageId, expectedRetryPoints } = wish
    if (!expectedFailedPaymentId) throw new Refusal(409, 'payment_retry_confirmation_required', '请重新确认')
    const isSame = expectedRetryPackageId === offer.packageId && expectedRetryPoints === offer.pointsGranted
    if (expectedFailedPaymentId !== payment?.paymentId || !isSame) throw retryUnavailable()
  } else if (wish.expectedFailedPaymentId && wish.expectedFailedPaymentId !== failedPaymentId) throw retryUnavailable()
}

/** Looks for money first: what was paid for stays bought. */
export function cancelOrder(world: World, order: KeptPointOrder, paymentId: string, fundsScope: string): void {
  settleOrder(world, order, true)
  // An order without a payment is refused here too, so there is one to close below.
  if (order.payment?.paymentId !== paymentId) throw new Refusal(409, 'payment_channel_mismatch', '支付记录已变化')
  if (order.fundsScope !== fundsScope) throw new Refusal(409, 'payment_environment_mismatch', '支付环境已切换')
  // Cancelling what has just turned out to be paid, or has ended otherwise, changes nothing and
  // isn't an error.
  if (order.state !== 'created' && order.state !== 'pending') return
  closePayment(order.payment)
  order.state = 'cancelled'
}

/**
 * Reports what is stored without settling it, so a caller that needs the current state settles the
 * order first. Points count as granted after a refund as well. The store's price is in
 * thousandths: 600 becomes 6000, which is 6 yuan.
 */
export function describeOrder(order: KeptPointOrder) {
  const { orderId, orderNo, state, payment, offer, fundsScope, replacementOrderId } = order
  return {
    orderId,
    orderNo,
    state,
    fundsScope,
    replacementOrderId,
    paymentState: payment?.state ?? (state === 'cancelled' ? 'cancelled' : 'created'),
    paymentId: payment?.paymentId ?? null,
    payment: payment ? describePayment(payment) : null,
    paymentChannel: payment?.channel,
    packageId: offer.packageId,
    priceSnapshot: offer,
    ...(order.storeProductId && {
      appleTransaction: { productId: order.storeProductId, price: offer.priceCnyMinor * 10, currency: 'CNY' },
    }),
    pointsGranted: payment?.state === 'succeeded' || payment?.state === 'refunded',
    createdAt: new Date(order.createdAtMs).toISOString(),
    ...(payment?.state === 'refunded' && {
      refund: {
        refund_id: `refund-${orderId}`,
        state: 'succeeded',
        amount_minor: payment.refundedMinor,
        points: offer.pointsGranted,
      },
    }),
  }
}
