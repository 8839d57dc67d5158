import { storage, type KeyValueStorage } from '@/platform/storage'

export type ProgressSequenceStore = ReturnType<typeof createProgressSequenceStore>

/** Numbers the reports of an episode or a chapter, over restarts too, so that the server knows the latest one. */
export function createProgressSequenceStore(store: Pick<KeyValueStorage, 'get' | 'set'> = storage) {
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

  const readLast = (key: string): number => Math.max(readStored(key), given.get(key) ?? 0)

  function keep(key: string, number: number): void {
    given.set(key, number)
    try {
      store.set(key, String(number))
    } catch {
      // It still counts until the app ends.
    }
  }

  return {
    /** The number is used up, also if its report is lost. */
    next(key: string): number {
      const number = readLast(key) + 1
      keep(key, number)
      return number
    },
    /** The server has seen higher numbers, from another phone. */
    adopt(key: string, number: number): void {
      if (Number.isSafeInteger(number) && number > readLast(key)) keep(key, number)
    },
  }
}

export const progressSequenceStore = createProgressSequenceStore()
