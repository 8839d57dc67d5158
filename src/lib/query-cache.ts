export interface QueryState<Data> {
  readonly data?: Data
  readonly isFetching: boolean
}

export interface QueryCache<Data> {
  /**
   * Gives the stored answer when it is at most that old, else asks. Whoever asks while somebody else does gets the same
   * answer. A failure is passed on and not stored; nothing is asked twice by itself.
   */
  fetch(key: string, ask: (signal: AbortSignal) => Promise<Data>, maxAgeMs: number): Promise<Data>
  read(key: string): QueryState<Data>
  remove(key: string): void
  /** Aborts what is under way, too. */
  clear(): void
}

interface Entry<Data> {
  answer?: { data: Data; at: number }
  running?: { promise: Promise<Data>; abort: AbortController }
  stopAging?: () => void
}

/** Answers of the server that are good for a moment. What nobody asks for any more is forgotten after `unusedMs`. */
export function createQueryCache<Data>({ unusedMs }: { unusedMs: number }): QueryCache<Data> {
  const entries = new Map<string, Entry<Data>>()

  function age(key: string, entry: Entry<Data>): void {
    entry.stopAging?.()
    const timer = setTimeout(() => {
      if (entries.get(key) === entry) entries.delete(key)
    }, unusedMs)
    entry.stopAging = () => clearTimeout(timer)
  }

  function start(key: string, entry: Entry<Data>, ask: (signal: AbortSignal) => Promise<Data>): Promise<Data> {
    const abort = new AbortController()
    const finish = (): void => {
      entry.running = undefined
      age(key, entry)
    }
    const promise = ask(abort.signal).then(
      (data) => {
        entry.answer = { data, at: Date.now() }
        finish()
        return data
      },
      (error: unknown) => {
        finish()
        throw error
      },
    )
    entry.stopAging?.()
    entry.running = { promise, abort }
    return promise
  }

  function drop(key: string): void {
    const entry = entries.get(key)
    entries.delete(key)
    entry?.stopAging?.()
    entry?.running?.abort.abort()
  }

  return {
    async fetch(key, ask, maxAgeMs) {
      const entry = entries.get(key) ?? {}
      entries.set(key, entry)
      if (entry.running) return entry.running.promise
      const { answer } = entry
      if (!answer || Date.now() - answer.at >= maxAgeMs) return start(key, entry, ask)
      age(key, entry)
      return answer.data
    },
    read(key) {
      const entry = entries.get(key)
      return { data: entry?.answer?.data, isFetching: entry?.running !== undefined }
    },
    remove: drop,
    clear: () => [...entries.keys()].forEach(drop),
  }
}
