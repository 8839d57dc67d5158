import { BEGUN_LAST_KEY } from '@/platform/sparable-keys'
import { storage, type KeyValueStorage } from '@/platform/storage'

/** Their numbers stay when the storage is full. */
const MOST_BEGUN_LAST = 200

export type ProgressSequenceStore = ReturnType<typeof createProgressSequenceStore>

/** Numbers the reports of an episode or a chapter, over restarts too, so that the server knows the latest one. */
export function createProgressSequenceStore(store: Pick<KeyValueStorage, 'get' | 'set'> = storage) {
  // Where nothing can be stored, a number that was given twice would make the server drop the later report.
  const given = new Map<string, number>()
  let newest = ''

  function readStored(key: string): number {
    try {
      const number = Number(store.get(key))
      return Number.isFinite(number) && number > 0 ? Math.floor(number) : 0
    } catch {
      return 0
    }
  }

  const readLast = (key: string): number => Math.max(readStored(key), given.get(key) ?? 0)

  function noteBegun(key: string): void {
    if (key === newest) return
    const others = [store.get(BEGUN_LAST_KEY) ?? []].flat().filter((other) => other !== key)
    store.set(BEGUN_LAST_KEY, [key, ...others].slice(0, MOST_BEGUN_LAST))
    newest = key
  }

  function keep(key: string, number: number): void {
    given.set(key, number)
    try {
      noteBegun(key)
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
