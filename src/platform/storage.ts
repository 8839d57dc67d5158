import { sparableKeys } from './sparable-keys'

/** Texts, numbers and records come back as what they were stored as. Every call may throw: full, or switched off. */
export interface KeyValueStorage {
  /** A copy of the stored value; nothing when the key is missing. */
  get<T = unknown>(key: string): T | undefined
  /** Takes the place of what can be spared when there is no other. Keeps the old value when it throws. */
  set(key: string, value: unknown): void
  remove(key: string): void
  keys(): string[]
}

export function createKeyValueStorage(findStorage: () => Storage): KeyValueStorage {
  const read = (key: string): unknown => parseStored(findStorage().getItem(key) ?? '')

  function keys(): string[] {
    const storage = findStorage()
    return Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter(Boolean)
  }

  function writeInPlaceOfOthers(key: string, text: string, refusal: unknown): void {
    if (!isForLackOfRoom(refusal)) throw refusal
    for (const spared of sparableKeys(keys(), read, Date.now())) {
      for (const other of spared) if (other !== key) findStorage().removeItem(other)
      try {
        return findStorage().setItem(key, text)
      } catch {
        // Not enough yet.
      }
    }
    throw refusal
  }

  return {
    get<T>(key: string) {
      const text = findStorage().getItem(key)
      return text === null ? undefined : (parseStored(text) as T)
    },
    set(key, value) {
      const text: string | undefined = JSON.stringify(value)
      if (text === undefined) return findStorage().removeItem(key)
      try {
        findStorage().setItem(key, text)
      } catch (error) {
        writeInPlaceOfOthers(key, text, error)
      }
    },
    remove: (key) => findStorage().removeItem(key),
    keys,
  }
}

/** Browsers name it differently. */
const isForLackOfRoom = (error: unknown): boolean => error instanceof Error && /quota/i.test(error.name)

/** What somebody else wrote may be plain text. */
function parseStored(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export const storage = createKeyValueStorage(() => window.localStorage)

/** Another window of the browser has changed something in the storage that they share. Gives the call that ends it. */
export function onStoredElsewhere(listener: () => void): () => void {
  window.addEventListener('storage', listener)
  return () => window.removeEventListener('storage', listener)
}

/** Lives as long as its browser window. Used by the web build. */
export const windowStorage = createKeyValueStorage(() => window.sessionStorage)

export interface StorageKeyLister {
  listKeys(): Promise<string[]>
  /** Null when the key is missing; a failure rejects. */
  read(key: string): Promise<unknown>
  write(key: string, value: unknown): Promise<void>
  remove(key: string): Promise<void>
}

/** The same storage for callers that wait for it, so that a failure is a rejection and never an exception. */
export function createStorageKeyLister(source: KeyValueStorage = storage): StorageKeyLister {
  return {
    listKeys: async () => source.keys(),
    read: async (key) => source.get(key) ?? null,
    write: async (key, value) => source.set(key, value),
    remove: async (key) => source.remove(key),
  }
}
