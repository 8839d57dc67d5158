import { createOrderNotes, type OrderNote } from '../payments/order-note'

const notes = createOrderNotes('promotion')

/** The order that may still be open, or whose buyer hasn't been told how it ended. */
export function readPromotionNote(): OrderNote | null {
  try {
    return notes.read()
  } catch {
    // Only test funds are at stake: a note that can't be read must not keep its buyer from the next order.
    return null
  }
}
export const writePromotionNote = notes.write

/** False when another window has told how it ended, or has begun another purchase. */
export function notePromotionOrder(key: string, orderId: string): boolean {
  const [noted, offer = ''] = readPromotionNote() ?? []
  if (noted !== key) return false
  notes.write([key, offer, orderId])
  return true
}

/** Call it when nothing was ordered under `key`. The note before it counts again. */
export function dropPromotionKey(key: string, earlier: OrderNote | null): void {
  const [noted, , orderId] = readPromotionNote() ?? []
  // Another window may have an order by now.
  if (noted !== key || orderId) return
  if (earlier && earlier[0] !== key) notes.write(earlier)
  else notes.clear('')
}

const OVER: readonly unknown[] = ['cancelled', 'failed', 'refunded']
/** Nothing can be paid for it any more, and nothing was. */
export const isPromotionOver = (state: unknown): boolean => OVER.includes(state)

const PAYABLE: readonly unknown[] = ['reserved', 'submitted', 'provider_unavailable']
/** Any other state is of a newer server: it may have been paid. */
export const isPromotionPayable = (state: unknown): boolean => PAYABLE.includes(state)

/** Call it when somebody has read how the order ended, and not before. */
export const forgetPromotion = notes.clear
