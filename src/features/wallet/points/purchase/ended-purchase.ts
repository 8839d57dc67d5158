import { formatPointCount } from '../../payments/money-texts'
import type { PointOrder } from '../../payments/point-order'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, isNeverCheckedOut, isPointOrderSettled } from '../../payments/point-order-status'
import { notifyPointsArrived } from '../../points-arrived'
import { clearOrderNote, readOrderNote } from '../points-order-note'

/** An earlier purchase that was paid and has ended, which its buyer hasn't read yet. */
export interface EndedPurchase {
  orderId: string
  text: string
}

/** Nothing was paid: there is nothing to tell. */
const UNPAID = ['cancelled', 'failed', 'replaced']

/** Null while it may still change, and when nothing was paid. */
export function describeEnd(order: PointOrder): EndedPurchase | null {
  const { orderId, pointsGranted } = order
  const { phase, label } = describePointOrder(order)
  if (phase === 'succeeded') {
    return { orderId, text: `上次购买的 ${formatPointCount(pointsGranted ?? 0)} 积分已到账` }
  }
  const isTold = isPointOrderSettled(order) && !isNeverCheckedOut(order) && !UNPAID.includes(phase)
  return isTold ? { orderId, text: `上次购买积分的订单：${label}` } : null
}

/** Looks for it where the phone has noted a purchase. Never fails. */
export async function findEndedPurchase(): Promise<EndedPurchase | null> {
  try {
    const orderId = readOrderNote()?.[2]
    const answer = orderId ? await fetchPointOrder(orderId, true) : null
    return answer?.ok ? describeEnd(answer.data) : null
  } catch {
    // The purchase itself asks the server what the note stood for.
    return null
  }
}

/** Call it once its buyer reads the text, and not before. */
export function noteEndTold({ orderId }: EndedPurchase): void {
  clearOrderNote(orderId)
  notifyPointsArrived()
}
