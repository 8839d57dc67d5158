import type { EndedPurchase } from '../../payments/ended-purchase'
import { formatPointCount } from '../../payments/money-texts'
import type { PointOrder } from '../../payments/point-order'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, isNeverCheckedOut, isPointOrderSettled } from '../../payments/point-order-status'
import { clearOrderNote } from '../points-order-note'
import { readOrRecoverNote } from './recover-note'

/** Nothing was paid: there is nothing to tell. */
const UNPAID = ['cancelled', 'failed', 'replaced']

/** Null while it may still change, and when nothing was paid. */
export function describeEnd(order: PointOrder): EndedPurchase | null {
  const { orderId, pointsGranted } = order
  const { phase, label } = describePointOrder(order)
  const read = (): void => clearOrderNote(orderId)
  if (phase === 'succeeded') {
    return { orderId, read, text: `上次购买的 ${formatPointCount(pointsGranted ?? 0)} 积分已到账` }
  }
  const isTold = isPointOrderSettled(order) && !isNeverCheckedOut(order) && !UNPAID.includes(phase)
  return isTold ? { orderId, read, text: `上次购买积分的订单：${label}` } : null
}

/** Looks for it where the phone has noted a purchase. Fails while the server can't say what became of that. */
export async function findEndedPurchase(isActive: () => boolean): Promise<EndedPurchase | null> {
  const orderId = (await readOrRecoverNote(isActive))?.[2]
  if (!orderId) return null
  const known = await fetchPointOrder(orderId)
  if (!known.ok && !known.isGone) throw new Error('point_order_unread')
  if (!known.ok) return null
  const isOpen = !isPointOrderSettled(known.data) && isActive()
  const asked = isOpen ? await fetchPointOrder(orderId, true) : known
  // While the provider can't be asked, what the server knows will do. An order that is open leads to its own page.
  return describeEnd(asked.ok ? asked.data : known.data)
}
