import type * as v from 'valibot'
import { decode } from '@/lib/decode'
import { storage } from '@/platform/storage'

/**
 * What has to be known after a kill, such as an order that may still be paid. Everything happens at once: nobody else can
 * come between a look and a change.
 */
export interface StoredNote<Note> {
  /** Fails when it can't be read: it may stand for money. */
  read(): Note | null
  /** Fails when the phone refuses it. */
  write(next: Note): void
  clear(isSame: (stored: Note) => boolean): void
}

export function createStoredNote<Schema extends v.GenericSchema>(
  key: string,
  schema: Schema,
): StoredNote<v.InferOutput<Schema>> {
  function read(): v.InferOutput<Schema> | null {
    const stored = storage.get(key)
    return stored === undefined ? null : decode(schema, stored)
  }
  return {
    read,
    write: (next) => storage.set(key, next),
    clear(isSame) {
      const stored = read()
      if (stored !== null && isSame(stored)) storage.remove(key)
    },
  }
}
