import { storage, type KeyValueStorage } from '@/platform/storage'

/** Numbers the reports of an episode, over restarts too, so that the server knows the latest one. */
export interface ProgressSequenceStore {
  next(key: string): number
}

export function createProgressSequenceStore(
  store: Pick<KeyValueStorage, 'get' | 'set'> = storage,
): ProgressSequenceStore {
  // Where nothing can be stored, a number that was given twice would make the server drop the later report.
  const given = new Map<string, number>()

  function readStored(key: string): number {
    try {
      const number = Number(store.get(key))
      return Number.isFinite(number) && number > 0 ? Math.floor(number) : 0
    } catch {
      return 0
    }
  }

  return {
    next(key) {
      const number = Math.max(readStored(key), given.get(key) ?? 0) + 1
      given.set(key, number)
      try {
        store.set(key, String(number))
      } catch {
        // It still counts until the app ends.
      }
      return number
    },
  }
}

export const progressSequenceStore = createProgressSequenceStore()
