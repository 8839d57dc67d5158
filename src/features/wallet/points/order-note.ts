import * as v from 'valibot'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createStoredNote, type StoredNote } from '../payments/stored-note'

const noteSchema = v.tuple([v.string(), v.string(), v.string()])
/** A wish for points that was sent, until its buyer has been told how it ended. The order is '' until it may be paid. */
export type OrderNote = [key: string, packageId: string, orderId: string]

/** Where the phone refuses a note, it lasts as long as the app. */
const refusedNotes = new Map<string, OrderNote>()

const ownKey = (): string =>
  `lumo.points.order.v1:${JSON.stringify([captureConsumerScope().origin, getConsumerLoginIdentity()?.userId])}`
const storedNote = (key: string): StoredNote<OrderNote> => createStoredNote(key, noteSchema)

/** Fails when it can't be read: an order that may still be paid could stand there. */
export function readOrderNote(): OrderNote | null {
  const key = ownKey()
  return refusedNotes.get(key) ?? storedNote(key).read()
}

export function writeOrderNote(note: OrderNote): void {
  const key = ownKey()
  refusedNotes.delete(key)
  try {
    storedNote(key).write(note)
  } catch {
    refusedNotes.set(key, note)
  }
}

/** Whoever shows how an order ended calls this, and nobody before. */
export function clearOrderNote(orderId: string): void {
  const key = ownKey()
  if (refusedNotes.get(key)?.[2] === orderId) refusedNotes.delete(key)
  try {
    storedNote(key).clear(([, , stored]) => stored === orderId)
  } catch {
    // Read once more by the next purchase.
  }
}
