import { storage as phoneStorage, type KeyValueStorage } from '@/platform/storage'
import { createOwnerRecords, type OwnerRecords, type OwnerRecordsOptions, type StoredRecords } from './owner-records'

export interface NamespacedStoreOptions<Item> extends Pick<OwnerRecordsOptions<Item>, 'identity' | 'valid' | 'legacy'> {
  /** How the keys of this store begin. */
  namespace: string
  storage?: KeyValueStorage
}

/** What each store holds in memory. */
const memories: Map<string, unknown>[] = []

/** Leaves only what is written down, as a new start of the app does. Tests of one worker need it between their files. */
export const forgetRecordsInMemory = (): void => memories.forEach((owners) => owners.clear())

/**
 * Records that must not be lost, kept apart for each signed-in user. Every record has a key of its own, so a damaged one
 * costs only itself. What can't be written stays in memory and is written later. Nothing here throws.
 */
export function createNamespacedStore<Item>(options: NamespacedStoreOptions<Item>) {
  const { namespace, storage = phoneStorage, ...rules } = options
  const owners = new Map<string, OwnerRecords<Item>>()
  memories.push(owners)

  function recordsOf(owner: string): OwnerRecords<Item> {
    const prefix = `${namespace}:${encodeURIComponent(owner)}:`
    const records = owners.get(owner) ?? createOwnerRecords({ ...rules, storage, owner, prefix })
    owners.set(owner, records)
    return records
  }

  return {
    read: (owner: string): StoredRecords<Item> =>
      owner ? recordsOf(owner).read() : { records: [], readable: true, durable: true },
    get: (owner: string, id: string): Item | undefined => (owner && id ? recordsOf(owner).get(id) : undefined),
    /** False only when the record is refused. It may still wait to be written. */
    put: (owner: string, record: unknown): boolean => Boolean(owner) && recordsOf(owner).put(record),
    /** True once the record is written; else nothing has changed. */
    putDurable: (owner: string, record: unknown): boolean => Boolean(owner) && recordsOf(owner).putDurable(record),
    remove(owner: string, id: string): void {
      if (owner && id) recordsOf(owner).remove(id)
    },
    /** Tries again to write what couldn't be written. */
    flushEntry(owner: string, id: string): void {
      if (owner && id) recordsOf(owner).flushEntry(id)
    },
    flush(owner: string): void {
      if (owner) recordsOf(owner).flush()
    },
  }
}
