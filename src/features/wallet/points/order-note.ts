import { createOrderNotes } from '../payments/order-note'

/** The purchase of points that may still be open. Its offer is the package. */
export const { read: readOrderNote, write: writeOrderNote, clear: clearOrderNote } = createOrderNotes('points')
