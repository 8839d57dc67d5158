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
/** Whoever shows how an order ended calls this, and nobody before. */
export const clearPromotionNote = notes.clear
