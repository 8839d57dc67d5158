import { reconcileProductionOrder } from './production-checkout'
import { readProductionOrderStatus } from './production-orders'
import { isProductionOrderState, PRODUCTION_STATE_LABELS } from './production-terms'

/** How far an earlier order is. "over": nothing is filmed for it, and nobody can pay it any more. */
export type OrderEnd = { kind: 'open' | 'unread' } | { kind: 'paid' | 'over'; label: string }

const OVER = ['cancelled', 'rejected', 'refunded', 'closed']

/** Has the server ask the wallet, too: it knows of a payment before the order does. Never fails. */
export async function findOrderEnd(orderId: string): Promise<OrderEnd> {
  const order = await readProductionOrderStatus(orderId)
  if (!order) return { kind: 'unread' }
  const { state, paymentId } = order
  if (!isProductionOrderState(state)) return { kind: 'open' }
  if (state !== 'awaiting_payment') {
    return { kind: OVER.includes(state) ? 'over' : 'paid', label: PRODUCTION_STATE_LABELS[state] }
  }
  const isPaid = paymentId !== null && (await reconcileProductionOrder(orderId)).ok
  return isPaid ? { kind: 'paid', label: PRODUCTION_STATE_LABELS.paid } : { kind: 'open' }
}
