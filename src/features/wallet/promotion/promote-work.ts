import { newKey } from '@/api/send-once'
import { randomBase36 } from '@/platform/random'
import type { EndedPurchase } from '../payments/ended-purchase'
import type { WalletProvider } from '../payments/payment-capability'
import type { OrderPayment } from '../payments/order-payment'
import type { FundsScope } from '../payments/payment-record'
import { checkoutPromotionOrder } from './promotion-checkout'
import {
  dropPromotionKey,
  forgetPromotion,
  isPromotionOver,
  notePromotionOrder,
  readPromotionNote,
  writePromotionNote,
} from './promotion-note'
import { createPromotionOrder, readPromotionStanding, type PromotionPackage } from './promotion-orders'

export interface PromotionWish {
  releaseId: string
  pack: PromotionPackage
  route: WalletProvider | 'sandbox'
  /** What the buyer has been told. */
  fundsScope: FundsScope | null
  /** False once the page is gone, or somebody else is signed in. */
  isActive(): boolean
  /** Hears how a payment ended that was still open when its buyer came back. */
  ended(payment: OrderPayment): void
}

export type PromotionEnd =
  | { kind: 'paid'; orderId: string }
  /** An earlier one was paid, and its buyer reads so first. Nothing was begun. */
  | { kind: 'paid-earlier'; ended: EndedPurchase }
  /** Nothing was begun. Another work or package can be chosen. */
  | { kind: 'refused' | 'price-changed'; orderId: string; message: string }
  /** Only the order itself tells what became of it. Another work or package can be chosen. */
  | { kind: 'unclear'; orderId: string; message: string }
  /** An order may be there, or may be paid. The same wish goes on with it. */
  | { kind: 'unknown'; orderId: string; message: string }

/** What can be paid. Its order is '' until it was made. */
interface PayableOrder {
  key: string
  orderId: string
}

export const unclearEnd = (orderId: string): PromotionEnd => ({
  kind: 'unclear',
  orderId,
  message: '支付结果暂未确认，请查询订单状态。',
})

let attempts = 0
const newOrder = (): PayableOrder => ({
  key: newKey(`promo-app-${Date.now()}-${(attempts += 1)}-${randomBase36(8)}`),
  orderId: '',
})

const describePaid = (orderId: string): EndedPurchase => ({
  orderId,
  text: '上次的助推订单已支付。',
  read: () => forgetPromotion(orderId),
})

/** The noted order comes first. Only one that is over, or another choice, makes room for a new key. */
async function findOrder(offer: string, pack: PromotionPackage): Promise<PayableOrder | PromotionEnd> {
  const [key = '', notedOffer = '', orderId = ''] = readPromotionNote() ?? []
  const isSame = notedOffer === offer
  if (!orderId) return isSame ? { key, orderId } : newOrder()
  const { standing, amountMinor = pack.amountMinor } = await readPromotionStanding(orderId)
  // Another window may have gone on from it meanwhile.
  if (standing === 'unknown' || readPromotionNote()?.[2] !== orderId) return unclearEnd(orderId)
  if (standing === 'paid') return { kind: 'paid-earlier', ended: describePaid(orderId) }
  return standing === 'open' && isSame && amountMinor === pack.amountMinor ? { key, orderId } : newOrder()
}

/** Never fails. */
export async function findPaidPromotion(): Promise<EndedPurchase | null> {
  const orderId = readPromotionNote()?.[2]
  return orderId && (await readPromotionStanding(orderId)).standing === 'paid' ? describePaid(orderId) : null
}

/** Gives an order that can be paid now. */
async function makeOrder(wish: PromotionWish, isAnew = false): Promise<PayableOrder | PromotionEnd> {
  const { releaseId, pack, isActive } = wish
  const offer = `${releaseId}:${pack.id}`
  const found = await findOrder(offer, pack)
  if ('kind' in found || found.orderId) return found
  // Somebody else may hold the phone by now, and has a note of their own.
  if (!isActive()) return unclearEnd('')
  const { key } = found
  const earlier = readPromotionNote()
  // Written before it is sent: if the answer is lost, the same wish stays one order.
  writePromotionNote([key, offer, ''])
  const made = await createPromotionOrder({ releaseId, packageId: pack.id, idempotencyKey: key, deferPayment: true })
  const { orderId = '', state, message } = made
  if (!made.ok && !orderId) {
    if (made.kind === 'invalid') dropPromotionKey(key, earlier)
    return { kind: made.kind === 'unknown' ? 'unknown' : 'refused', orderId, message }
  }
  if (!isActive() || !notePromotionOrder(key, orderId)) return unclearEnd(orderId)
  if (state === 'paid') return { kind: 'paid', orderId }
  if (!isPromotionOver(state)) return { key, orderId }
  // Its answer was lost long ago.
  return isAnew ? { kind: 'refused', orderId, message } : makeOrder(wish, true)
}

/** Orders more viewers for a work, and pays for them. */
export async function promoteWork(wish: PromotionWish): Promise<PromotionEnd> {
  const { pack, route, fundsScope, isActive, ended } = wish
  const order = await makeOrder(wish)
  if ('kind' in order) return order
  const { orderId } = order
  const payment = await checkoutPromotionOrder({
    orderId,
    route,
    isActive,
    ended,
    expectedAmountMinor: pack.amountMinor,
    expectedFundsScope: fundsScope ?? undefined,
  })
  if (payment.ok) return { kind: 'paid', orderId }
  const { kind, message, recoveryAction } = payment
  if (kind === 'price-changed') return { kind, orderId, message }
  return { kind: recoveryAction === 'return' ? 'refused' : 'unknown', orderId, message }
}
