import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import type { OrderNote } from '../../payments/order-note'
import { decodePointOrder } from '../../payments/point-order'
import { describePointOrder, isNeverCheckedOut } from '../../payments/point-order-status'
import { readOrderNote, writeOrderNote } from '../points-order-note'

const listSchema = v.object({ items: v.array(v.unknown()) })

/**
 * Stands in for a note that can't be read. It names the order for which a wallet may still be open, or else the newest, whose
 * buyer may not have been told how it ended. Fails while the server can't be asked.
 */
async function recoverOrderNote(): Promise<OrderNote> {
  // The newest first. A payment is open for minutes, so one page holds it.
  const { data } = await getConsumerApiClient().request('/api/v1/point-orders?limit=20')
  const orders = decode(listSchema, data).items.map((item) => {
    const order = decodePointOrder(item)
    if (!order.ok) throw new Error(order.message)
    return order.data
  })
  const open = orders.find((order) => !isNeverCheckedOut(order) && describePointOrder(order).polling)
  const { packageId, orderId = '' } = open ?? orders[0] ?? {}
  return ['', packageId ?? '', orderId]
}

/** The noted purchase. `isActive` is false once somebody else may hold the phone. */
export async function readOrRecoverNote(isActive: () => boolean): Promise<OrderNote | null> {
  try {
    return readOrderNote()
  } catch {
    const note = await recoverOrderNote()
    if (!isActive()) return note
    try {
      // Something may have been ordered, or its end read, while the list was on its way.
      return readOrderNote()
    } catch {
      writeOrderNote(note)
      return note
    }
  }
}
