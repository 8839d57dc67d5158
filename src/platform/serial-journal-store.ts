import { createStorageKeyLister } from './storage'

interface JournalStorage {
  read(key: string): Promise<unknown>
  write(key: string, value: unknown): Promise<void>
  remove(key: string): Promise<void>
}

/** What becomes of the stored entry. Without `remove` and `value` it stays as it is. */
export interface JournalDecision<Result> {
  remove?: boolean
  value?: unknown
  result: Result
}

/** The last update of each key. The next one waits for its end, also for that of a failed one. */
const lastUpdates = new Map<string, Promise<unknown>>()

/**
 * Changes a small entry that must survive a restart, such as a write that the server hasn't confirmed. Every change is
 * read back before the caller is told that it happened.
 */
export function createSerialJournalStore(openStorage: () => JournalStorage = createStorageKeyLister) {
  return {
    async update<Result>(
      key: string,
      transform: (stored: unknown) => JournalDecision<Result> | Promise<JournalDecision<Result>>,
    ): Promise<Result> {
      const previous = lastUpdates.get(key)
      const update = (async () => {
        await previous?.catch(() => undefined)
        const storage = openStorage()
        const decision = await transform(await storage.read(key))
        await keep(storage, key, decision)
        return decision.result
      })()
      lastUpdates.set(key, update)
      try {
        return await update
      } finally {
        if (lastUpdates.get(key) === update) lastUpdates.delete(key)
      }
    },
  }
}

async function keep(storage: JournalStorage, key: string, decision: JournalDecision<unknown>): Promise<void> {
  if (decision.remove) {
    await storage.remove(key)
    const left = await storage.read(key)
    if (left !== null && left !== undefined && left !== '') throw new Error('operation was not cleared')
    return
  }
  if (!('value' in decision)) return
  await storage.write(key, decision.value)
  const written = JSON.stringify(await storage.read(key))
  if (written !== JSON.stringify(decision.value)) throw new Error('operation was not persisted')
}
