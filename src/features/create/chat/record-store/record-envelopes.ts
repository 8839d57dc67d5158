import { isObjectRecord } from '@/lib/object-record'
import type { KeyValueStorage } from '@/platform/storage'

export interface RecordRules<Item> {
  identity(record: Item): string
  valid(value: unknown): value is Item
}

export interface EnvelopeOptions<Item> extends RecordRules<Item> {
  storage: KeyValueStorage
  owner: string
  /** How all keys of this owner begin. */
  prefix: string
}

const isMissing = (value: unknown): boolean => value === undefined || value === null || value === ''

/** One owner's records as they are stored. Every call throws when the storage does, or when it holds something else. */
export function createEnvelopes<Item>({ storage, owner, prefix, identity, valid }: EnvelopeOptions<Item>) {
  const entryPrefix = `${prefix}entry:`
  const indexKey = `${prefix}$index`
  const importedKey = `${prefix}$legacy-imported`
  const keyOf = (id: string): string => entryPrefix + encodeURIComponent(id)

  /** Null stands for a removed record, nothing for one that was never stored. */
  function read(id: string): Item | null | undefined {
    const stored = storage.get(keyOf(id))
    if (isMissing(stored)) return undefined
    if (!isObjectRecord(stored) || stored.version !== 1) throw new Error('record_damaged')
    const { record, owner: storedOwner = owner, identity: storedId = id } = stored
    if (storedOwner !== owner || storedId !== id) throw new Error('record_of_another')
    if (record === null) return null
    if (!valid(record) || identity(record) !== id) throw new Error('record_invalid')
    return record
  }

  function readIndex(): string[] {
    const index = storage.get(indexKey)
    if (isMissing(index)) return []
    if (!Array.isArray(index)) throw new Error('index_damaged')
    return index.filter((id) => typeof id === 'string')
  }

  function addToIndex(id: string): void {
    const index = storage.get(indexKey)
    // A damaged index stays as it is; the record is found by its key.
    if (!isMissing(index) && !Array.isArray(index) && storage.keys().includes(keyOf(id))) return
    if (readIndex().includes(id)) return
    storage.set(indexKey, [...readIndex(), id])
    if (!readIndex().includes(id)) throw new Error('index_not_written')
  }

  return {
    read,
    readIndex,

    write(id: string, record: Item | null): void {
      // What can't be read may belong to somebody else and is never replaced.
      read(id)
      const envelope = { version: 1, owner, identity: id, record }
      storage.set(keyOf(id), envelope)
      if (JSON.stringify(storage.get(keyOf(id))) !== JSON.stringify(envelope)) throw new Error('record_not_written')
      addToIndex(id)
    },

    /** Another window has taken the record away for good. Where all storage was cleared, nobody has. */
    isErased(id: string): boolean {
      const index = storage.get(indexKey)
      return Array.isArray(index) && !index.includes(id)
    },

    /** Also finds what the index has lost. A key that can't be read gives null. */
    scan(): Array<string | null> {
      const keys = storage.keys().filter((key) => key.startsWith(entryPrefix))
      return keys.map((key) => decodeOrNull(key.slice(entryPrefix.length)))
    },

    /** Takes removed records away for good. */
    erase(removed: ReadonlySet<string>, kept: Iterable<string>): void {
      const listed = readIndex().filter((id) => !removed.has(id))
      storage.set(indexKey, [...new Set([...listed, ...kept])])
      for (const id of removed) storage.remove(keyOf(id))
    },

    isLegacyImported: (): boolean => storage.get(importedKey) === true,
    markLegacyImported: (): void => storage.set(importedKey, true),
  }
}

function decodeOrNull(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}
