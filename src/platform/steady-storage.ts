import { storage, windowStorage, type KeyValueStorage } from './storage'

/**
 * For notes that lead back to where somebody was, and that nothing may wait for. What a full phone can't write or remove is
 * remembered until the app is closed. Nothing here throws.
 */
export function createSteadyStorage(kept: KeyValueStorage): KeyValueStorage {
  /** As they should stand in the storage; without a text a key was removed. */
  const unwritten = new Map<string, string | undefined>()

  function attempt<Value>(work: () => Value): Value | undefined {
    try {
      return work()
    } catch {
      return undefined
    }
  }

  function change(key: string, text: string | undefined, write: () => void): void {
    unwritten.set(key, text)
    attempt(() => {
      write()
      unwritten.delete(key)
    })
  }

  return {
    get<T>(key: string): T | undefined {
      if (!unwritten.has(key)) return attempt(() => kept.get<T>(key))
      const text = unwritten.get(key)
      return text === undefined ? undefined : (JSON.parse(text) as T)
    },
    set: (key, value) => change(key, JSON.stringify(value), () => kept.set(key, value)),
    remove: (key) => change(key, undefined, () => kept.remove(key)),
    keys() {
      const keys = new Set(attempt(kept.keys))
      for (const [key, text] of unwritten) {
        if (text === undefined) keys.delete(key)
        else keys.add(key)
      }
      return Array.from(keys)
    },
  }
}

export const steadyStorage = createSteadyStorage(storage)
/** The same for what lives as long as its browser window. */
export const steadyWindowStorage = createSteadyStorage(windowStorage)
/** For what somebody was doing when they left to look into another app: a phone may end this one, or load the browser's page anew. */
export const steadyReturnStorage = __PHONE__ ? steadyStorage : steadyWindowStorage
