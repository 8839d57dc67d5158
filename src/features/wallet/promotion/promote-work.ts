import { randomBase36 } from '@/platform/random'
import type { WalletProvider } from '../payments/payment-capability'
import type { FundsScope } from '../payments/payment-record'
import { checkoutPromotionOrder } from './promotion-checkout'
import { clearPromotionNote, isPromotionOver, readPromotionNote, writePromotionNote } from './promotion-note'
import { createPromotionOrder, type PromotionOrderCreation, type PromotionPackage } from './promotion-orders'

export interface PromotionWish {
  releaseId: string
  pack: PromotionPackage
  route: WalletProvider | 'sandbox'
  /** What the buyer has been told. */
  fundsScope: FundsScope | null
  /** The order that an earlier press has made. */
  orderId: string
  /** False once the page is gone, or somebody else is signed in. */
  isActive(): boolean
}

export type PromotionEnd =
  | { kind: 'paid'; orderId: string }
  /** Nothing stands in the way of another choice, unless there is an order. */
  | { kind: 'refused' | 'price-changed'; orderId: string; message: string }
  /** An order may be there. The same wish finds it. */
  | { kind: 'unknown'; orderId: string; message: string }

let attempts = 0
const newKey = (): string => `promo-app-${Date.now()}-${(attempts += 1)}-${randomBase36(8)}`

/** The same work and package are the same order, also after a restart, until its buyer has seen how it ended. */
async function makeOrder(wish: PromotionWish, isAnew = false): Promise<PromotionOrderCreation> {
  const { releaseId, pack, isActive } = wish
  const offer = `${releaseId}:${pack.id}`
  const known = isAnew ? null : readPromotionNote(offer)
  const [key, , knownId] = known ?? [newKey(), offer, '']
  // Written before it is sent: whatever becomes of the answer, the same wish stays one order.
  writePromotionNote([key, offer, knownId])
  const made = await createPromotionOrder({ releaseId, packageId: pack.id, idempotencyKey: key, deferPayment: true })
  // Somebody else may hold the phone by now, and has a note of their own.
  if (!isActive()) return made
  if (made.orderId) writePromotionNote([key, offer, made.orderId])
  if (made.ok || (made.kind !== 'invalid' && !isPromotionOver(made.state))) return made
  clearPromotionNote(made.orderId ?? knownId)
  return known ? makeOrder(wish, true) : made
}

/** Orders more viewers for a work, and pays for them. */
export async function promoteWork(wish: PromotionWish): Promise<PromotionEnd> {
  const { pack, route, fundsScope, isActive } = wish
  let { orderId } = wish
  if (!orderId) {
    const made = await makeOrder(wish)
    if (!made.ok) {
      const kind = made.kind === 'unknown' ? 'unknown' : 'refused'
      return { kind, orderId: made.orderId ?? '', message: made.message }
    }
    orderId = made.orderId
  }
  const payment = await checkoutPromotionOrder({
    orderId,
    route,
    isActive,
    expectedAmountMinor: pack.amountMinor,
    expectedFundsScope: fundsScope ?? undefined,
  })
  if (payment.ok) return { kind: 'paid', orderId }
  const isOutdated = payment.kind === 'price-changed'
  // At its old price nobody can pay it any more. The next wish is a new order.
  if (isOutdated && isActive()) clearPromotionNote(orderId)
  return { kind: isOutdated ? 'price-changed' : 'refused', orderId, message: payment.message }
}
