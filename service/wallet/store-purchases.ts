/*
 * Turns a sale by the phone's store into points. A random token in world.finance.storeTokens
 * stands for the buyer, either one lasting token per account or a fresh one per attempt. When a
 * transaction comes in, its userName leads through that map to the account; then an order and a
 * succeeded payment are kept and the points are posted. The transaction id becomes the order's
 * key, by which a later settlement finds the first one.
 */
import { randomUUID } from 'node:crypto'
import { Refusal } from '../replies'
import type { World } from '../world'
import { orderNoOf, type KeptPointOrder, type PointPackage, type StoreTransaction } from './finance'
import { openPayment } from './payments'
import { accountOf } from './points-account'
import { addPoints } from './postings'

/**
 * A package that grants 600 points becomes tavlo.points.600. Two packages with equal pointsGranted
 * would share an id, and findOffer would return the first.
 */
export const productIdOf = ({ pointsGranted }: PointPackage): string => `tavlo.points.${pointsGranted}`

const findOffer = ({ finance }: World, productId: string): PointPackage | undefined =>
  finance.packages.find((offer) => productIdOf(offer) === productId)

/** Names somebody to the store, always in the same way. */
export function accountTokenOf({ finance: { storeTokens } }: World, ownerId: string): string {
  // Attempt tokens are passed over, so the lasting token stays the same however many attempts were
  // begun.
  const known = [...storeTokens].find(([, one]) => one.ownerId === ownerId && !one.isAttempt)
  if (known) return known[0]
  const token = randomUUID()
  storeTokens.set(token, { ownerId, isAttempt: false })
  return token
}

export function beginAttempt(world: World, ownerId: string, productId: string): string {
  if (!findOffer(world, productId)) throw new Refusal(409, 'apple_product_unavailable', '商品可售状态已更新')
  const token = randomUUID()
  world.finance.storeTokens.set(token, { ownerId, isAttempt: true })
  return token
}

/** Credits what the store has sold, once, however often it is asked. Only its buyer may ask. */
export function settlePurchase(world: World, ownerId: string, transaction: StoreTransaction | undefined) {
  const { finance, points } = world
  // randomUUID writes lower case and a Map compares keys exactly, so a userName in capitals has to
  // be lowered first.
  const buyer = transaction && finance.storeTokens.get(transaction.userName.toLowerCase())
  if (!transaction || buyer?.ownerId !== ownerId) throw new Refusal(404, 'apple_transaction_not_found')
  const { transactionId } = transaction
  const settlement = { finishTransaction: true, state: 'delivered', transactionId, failureKind: null }
  // Looked up before makeOrder, so a repeat adds no order, payment or points and gets the first
  // orderId back.
  const known = finance.orders.find(({ key }) => key === transactionId)
  if (known) return { ...settlement, orderId: known.orderId }
  const order = makeOrder(world, ownerId, transaction)
  finance.orders.push(order)
  const reason = { operation: 'points.purchase', categoryCode: 'purchased' } as const
  addPoints(accountOf(points, ownerId), 'purchased', order.offer.pointsGranted, reason)
  return { ...settlement, orderId: order.orderId }
}

function makeOrder(world: World, ownerId: string, { transactionId, productId }: StoreTransaction): KeptPointOrder {
  const offer = findOffer(world, productId)
  // Thrown before the payment is pushed, so an unknown product leaves nothing behind in finance.
  if (!offer) throw new Refusal(422, 'apple_product_unknown')
  const [orderId, createdAtMs, fundsScope] = [randomUUID(), Date.now(), 'sandbox' as const]
  const paid = { channel: 'apple', fundsScope, amountMinor: offer.priceCnyMinor } as const
  const payment = openPayment({ ownerId, payableType: 'point_order', payableId: orderId, ...paid })
  world.finance.payments.push(Object.assign(payment, { state: 'succeeded', paidAtMs: createdAtMs }))
  return {
    orderId,
    ownerId,
    offer,
    fundsScope,
    createdAtMs,
    payment,
    key: transactionId,
    state: 'succeeded',
    storeProductId: productId,
    orderNo: orderNoOf('PT', createdAtMs, world.finance.orders.length),
  }
}
