import { createOrderNotes, type OrderNote } from '../payments/order-note'

const notes = createOrderNotes('promotion')

/** The order for this work and package that may still be open. */
export function readPromotionNote(offer: string): OrderNote | null {
  try {
    const note = notes.read()
    return note?.[1] === offer ? note : null
  } catch {
    // Only test funds are at stake: a note that can't be read must not keep its buyer from the next order.
    return null
  }
}
export const writePromotionNote = notes.write
export const clearPromotionNote = notes.clear

const OVER: readonly unknown[] = ['cancelled', 'failed', 'refunded']
/** Nothing can be paid for it any more, and nothing was. */
export const isPromotionOver = (state: unknown): boolean => OVER.includes(state)

/** To be called by whoever shows an order, and by nobody before. */
export function notePromotionShown(orderId: string, state: string): void {
  if (state === 'paid' || isPromotionOver(state)) notes.clear(orderId)
}
