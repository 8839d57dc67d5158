import { cloneJsonValue } from '@/lib/clone-json-value'
import { createEnvelopes, type EnvelopeOptions } from './record-envelopes'

export interface StoredRecords<Item> {
  records: Item[]
  /** False when something stored could not be read. What could be read is there all the same. */
  readable: boolean
  /** False while a change still waits to be written. */
  durable: boolean
}

export interface OwnerRecordsOptions<Item> extends EnvelopeOptions<Item> {
  /** The records as earlier versions kept them. Throws when they can't be read. */
  legacy(owner: string): Item[]
}

export type OwnerRecords<Item> = ReturnType<typeof createOwnerRecords<Item>>

/** One owner's records in memory and in storage. */
export function createOwnerRecords<Item>(options: OwnerRecordsOptions<Item>) {
  const { owner, identity, valid, legacy } = options
  const stored = createEnvelopes(options)
  const values = new Map<string, Item>()
  /** Their removal stays written down until the records of earlier versions can't bring them back. */
  const removed = new Set<string>()
  /** What could not be written. Here memory knows better than the storage. */
  const dirty = new Set<string>()
  let isMigrated = false
  let isMigrationStored = false
  let discovered: Array<string | null> | undefined

  function keep(id: string, record: Item): void {
    values.set(id, cloneJsonValue(record))
    removed.delete(id)
  }

  function forget(id: string): void {
    values.delete(id)
    removed.add(id)
  }

  function save(id: string): boolean {
    const isWritten = succeeds(() => stored.write(id, values.get(id) ?? null))
    if (isWritten) dirty.delete(id)
    else dirty.add(id)
    return isWritten
  }

  function refresh(id: string): boolean {
    return succeeds(() => {
      if (dirty.has(id)) return
      const record = stored.read(id)
      if (record === null) forget(id)
      else if (record !== undefined) keep(id, record)
      else if (isMigrationStored && stored.isErased(id)) values.delete(id)
    })
  }

  /** Forgets what other windows have taken away, before the index is written anew with all that is known here. */
  function refreshAll(): void {
    for (const id of values.keys()) refresh(id)
  }

  function readMarker(): void {
    isMigrationStored ||= stored.isLegacyImported()
    isMigrated ||= isMigrationStored
  }

  function importLegacy(): void {
    if (isMigrated) return
    for (const record of legacy(owner)) {
      const id = identity(record)
      if (!values.has(id) && !removed.has(id)) keep(id, record)
    }
    isMigrated = true
  }

  /** Once all records have their own keys, the old list is not asked again. */
  function finishMigration(): void {
    if (isMigrationStored) return
    const areWritten = [...values.keys(), ...removed].map(save)
    if (areWritten.includes(false)) return
    stored.markLegacyImported()
    isMigrationStored = stored.isLegacyImported()
  }

  function compact(): void {
    if (!isMigrationStored || dirty.size > 0 || removed.size === 0) return
    stored.erase(removed, values.keys())
    discovered = discovered?.filter((id) => id !== null && !removed.has(id))
    removed.clear()
  }

  /** Finds what the index has lost, once. A key that can't be read hides no other. */
  function discover(ids: Set<string>): void {
    const found = discovered ?? stored.scan()
    for (const id of found) if (id !== null) ids.add(id)
    if (found.includes(null)) throw new Error('key_damaged')
    discovered = found
  }

  function read(): StoredRecords<Item> {
    const ids = new Set<string>()
    const steps = [
      succeeds(readMarker),
      succeeds(importLegacy),
      succeeds(() => stored.readIndex().forEach((id) => ids.add(id))),
      succeeds(() => discover(ids)),
    ]
    const known = new Set([...values.keys(), ...removed, ...ids])
    const readable = ![...steps, ...[...known].map(refresh)].includes(false)
    if (readable && succeeds(finishMigration)) succeeds(compact)
    return { records: [...values.values()].map(cloneJsonValue), readable, durable: dirty.size === 0 }
  }

  return {
    read,
    get(id: string): Item | undefined {
      if (!isMigrated) read()
      refresh(id)
      return cloneJsonValue(values.get(id))
    },
    put(record: unknown): boolean {
      if (!valid(record)) return false
      keep(identity(record), record)
      save(identity(record))
      return true
    },
    putDurable(record: unknown): boolean {
      if (!valid(record)) return false
      if (!isMigrated) read()
      const id = identity(record)
      if (!succeeds(() => stored.write(id, record))) return false
      dirty.delete(id)
      keep(id, record)
      return true
    },
    remove(id: string): void {
      refreshAll()
      forget(id)
      save(id)
      succeeds(compact)
    },
    flushEntry(id: string): void {
      if (dirty.has(id)) save(id)
    },
    flush(): void {
      refreshAll()
      for (const id of Array.from(dirty)) save(id)
      succeeds(compact)
    },
  }
}

function succeeds(step: () => void): boolean {
  try {
    step()
    return true
  } catch {
    return false
  }
}
