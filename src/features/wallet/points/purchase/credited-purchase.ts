import { formatPointCount } from '../../payments/money-texts'
import type { PointOrder } from '../../payments/point-order'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder } from '../../payments/point-order-status'
import { notifyPointsArrived } from '../../points-arrived'
import { clearOrderNote, readOrderNote } from '../points-order-note'

/** An earlier purchase whose points are there, which its buyer hasn't read yet. */
export interface CreditedPurchase {
  orderId: string
  text: string
}

/** Null while it isn't known that its points are there. */
export function describeCredited(order: PointOrder): CreditedPurchase | null {
  if (describePointOrder(order).phase !== 'succeeded') return null
  return { orderId: order.orderId, text: `上次购买的 ${formatPointCount(order.pointsGranted ?? 0)} 积分已到账` }
}

/** Looks for it where the phone has noted a purchase. Never fails. */
export async function findCreditedPurchase(): Promise<CreditedPurchase | null> {
  try {
    const orderId = readOrderNote()?.[2]
    const answer = orderId ? await fetchPointOrder(orderId, true) : null
    return answer?.ok ? describeCredited(answer.data) : null
  } catch {
    // The purchase itself asks the server what the note stood for.
    return null
  }
}

/** Call it once its buyer reads the text, and not before. */
export function noteCreditedTold({ orderId }: CreditedPurchase): void {
  clearOrderNote(orderId)
  notifyPointsArrived()
}
