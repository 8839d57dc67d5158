import { readerStorage, type ReaderStorage } from '../reader-storage'

const PREFIX = 'lumo.reading.progress.sequence.'

export type ProgressSequenceStore = ReturnType<typeof createProgressSequenceStore>

/** Numbers the reports of each chapter, so that the server can tell a late one. The phone keeps the last number. */
export function createProgressSequenceStore(storage: ReaderStorage = readerStorage) {
  const read = (key: string): number => {
    const stored = Number(storage.get(PREFIX + key))
    return Number.isFinite(stored) && stored >= 0 ? Math.floor(stored) : 0
  }
  return {
    /** The number is used up, whatever becomes of its report. */
    next(key: string): number {
      const number = read(key) + 1
      storage.set(PREFIX + key, String(number))
      return number
    },
    /** The server has seen higher numbers, from another phone. */
    adopt(key: string, number: number): void {
      if (Number.isSafeInteger(number) && number > read(key)) storage.set(PREFIX + key, String(number))
    },
  }
}
