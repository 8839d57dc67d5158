/** Texts, numbers and records come back as what they were stored as. Every call may throw: full, or switched off. */
export interface KeyValueStorage {
  /** A copy of the stored value; nothing when the key is missing. */
  get<T = unknown>(key: string): T | undefined
  /** Keeps the old value when it throws. */
  set(key: string, value: unknown): void
  remove(key: string): void
  keys(): string[]
}

export function createKeyValueStorage(findStorage: () => Storage): KeyValueStorage {
  return {
    get<T>(key: string) {
      const text = findStorage().getItem(key)
      return text === null ? undefined : (parseStored(text) as T)
    },
    set(key, value) {
      const text: string | undefined = JSON.stringify(value)
      if (text === undefined) findStorage().removeItem(key)
      else findStorage().setItem(key, text)
    },
    remove: (key) => findStorage().removeItem(key),
    keys() {
      const storage = findStorage()
      return Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter(Boolean)
    },
  }
}

/** What somebody else wrote may be plain text. */
function parseStored(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export const storage = createKeyValueStorage(() => window.localStorage)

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
