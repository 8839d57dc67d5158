import { createOrderNotes } from '../payments/order-note'

/** Stands in the note while the server has named no order. */
export const NOT_ORDERED = ''

/** The purchase of points that may still be open. Its offer is the package. */
export const { read: readOrderNote, write: writeOrderNote, clear: clearOrderNote } = createOrderNotes('points')
