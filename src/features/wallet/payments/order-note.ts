import * as v from 'valibot'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createStoredNote, type StoredNote } from './stored-note'

const noteSchema = v.tuple([v.string(), v.string(), v.string()])
/** A wish that was sent, until its buyer has been told how it ended. The order is '' until it is known. */
export type OrderNote = [key: string, offer: string, orderId: string]

export interface OrderNotes {
  /** Fails when it can't be read: an order that may still be paid could stand there. */
  read(): OrderNote | null
  write(note: OrderNote): void
  /** Call it when a page shows how the order ended, and not before. */
  clear(orderId: string): void
}

/** One note for each person. */
export function createOrderNotes(kind: 'points' | 'promotion'): OrderNotes {
  /** Where the phone refuses a note, it lasts as long as the app. */
  const refusedNotes = new Map<string, OrderNote>()
  const ownKey = (): string =>
    `lumo.${kind}.order.v1:${JSON.stringify([captureConsumerScope().origin, getConsumerLoginIdentity()?.userId])}`
  const storedNote = (key: string): StoredNote<OrderNote> => createStoredNote(key, noteSchema)

  return {
    read() {
      const key = ownKey()
      return refusedNotes.get(key) ?? storedNote(key).read()
    },
    write(note) {
      const key = ownKey()
      refusedNotes.delete(key)
      try {
        storedNote(key).write(note)
      } catch {
        refusedNotes.set(key, note)
      }
    },
    clear(orderId) {
      const key = ownKey()
      if (refusedNotes.get(key)?.[2] === orderId) refusedNotes.delete(key)
      try {
        storedNote(key).clear(([, , stored]) => stored === orderId)
      } catch {
        // Read once more by the next purchase.
      }
    },
  }
}
