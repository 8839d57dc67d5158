import { reconcileProductionOrder } from '../../production/production-checkout'
import { readProductionOrderStatus, type ProductionOrderStatus } from '../../production/production-orders'
import { loadOrderDetail } from '../order-detail'
import { productionStateOf } from '../../production/production-states'
import type { ProductionOrderDetail } from '../production-detail'
import type { OrderReply } from '../use-order-page'

/** Has the server ask the wallet: it knows of a payment before the order does, also of one made before the app was killed. */
async function hasBeenPaid(orderId: string, isPaying: boolean): Promise<boolean> {
  return isPaying && (await reconcileProductionOrder(orderId)).ok
}

export async function readProductionStatus(orderId: string): Promise<ProductionOrderStatus | null> {
  const order = await readProductionOrderStatus(orderId)
  const isPaying = order !== null && productionStateOf(order.state).phase === 'unpaid' && order.paymentId !== null
  return (await hasBeenPaid(orderId, isPaying)) ? readProductionOrderStatus(orderId) : order
}

/** It waits for a payment that was begun, so the server is asked for it at each visit. */
export const hasOpenPayment = ({ production, payment }: ProductionOrderDetail): boolean =>
  production.canCancelPending && payment !== null

export async function readProductionDetail(orderId: string): Promise<OrderReply<ProductionOrderDetail>> {
  const reply = await loadOrderDetail('production', orderId)
  const isPaying = reply.ok && hasOpenPayment(reply.data)
  return (await hasBeenPaid(orderId, isPaying)) ? loadOrderDetail('production', orderId) : reply
}
