import { reconcileProductionOrder } from './production-checkout'
import { readProductionOrderStatus } from './production-orders'
import { PRODUCTION_STATES, productionStateOf } from './production-states'

/** How far an earlier order is. "over": nothing is filmed for it, and nobody can pay it any more. */
export type OrderEnd = { kind: 'open' | 'unread' } | { kind: 'paid' | 'over'; label: string }

/** Has the server ask the wallet, too: it knows of a payment before the order does. Never fails. */
export async function findOrderEnd(orderId: string): Promise<OrderEnd> {
  const order = await readProductionOrderStatus(orderId)
  if (!order) return { kind: 'unread' }
  const { label, phase } = productionStateOf(order.state)
  if (phase === 'unknown') return { kind: 'open' }
  if (phase !== 'unpaid') return { kind: phase === 'over' ? 'over' : 'paid', label }
  const isPaid = order.paymentId !== null && (await reconcileProductionOrder(orderId)).ok
  return isPaid ? { kind: 'paid', label: PRODUCTION_STATES.paid.label } : { kind: 'open' }
}
