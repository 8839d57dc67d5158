import { createListeners } from './listeners'

export interface QueryState<Data> {
  readonly data?: Data
  readonly isFetching: boolean
  /** The last question has failed. */
  readonly hasFailed: boolean
}

/** What a question ends with that was given up. */
export class QueryCancelled extends Error {
  override readonly name = 'QueryCancelled'
}

export interface QueryCache<Data> {
  /**
   * Gives the stored answer when it is at most that old, else asks. Calls that come meanwhile share the
   * answer. A failure is passed on and not stored; nothing is asked twice by itself.
   */
  fetch(key: string, ask: (signal: AbortSignal) => Promise<Data>, maxAgeMs: number): Promise<Data>
  read(key: string): QueryState<Data>
  /** An answer that came from elsewhere, and when. */
  write(key: string, data: Data, atMs?: number): void
  /** The answer can still be read, but the next question is asked. */
  expire(key: string): void
  /** Gives up what is under way for the key, or for all that begin with it. Stored answers stay. */
  cancel(key: string, options?: { isBeginning: boolean }): void
  remove(key: string): void
  /** Gives up what is under way, too. */
  clear(): void
  /** Called after every change. */
  subscribe(listener: () => void): () => void
}

interface Entry<Data> {
  answer?: { data: Data; at: number }
  running?: { promise: Promise<Data>; abort: AbortController }
  hasFailed?: boolean
  stopAging?: () => void
}

interface QueryCacheOptions {
  unusedMs: number
  /** How long ago a stamp of `Date.now()` was made. */
  ageMs(stampMs: number): number
}

/** Answers of the server that are good for a moment. What nobody asks for any more is forgotten after `unusedMs`. */
export function createQueryCache<Data>({ unusedMs, ageMs }: QueryCacheOptions): QueryCache<Data> {
  const entries = new Map<string, Entry<Data>>()
  const { add: subscribe, tell } = createListeners()

  function age(key: string, entry: Entry<Data>): void {
    entry.stopAging?.()
    if (unusedMs === Infinity) return
    const timer = setTimeout(() => {
      if (entries.get(key) === entry) entries.delete(key)
    }, unusedMs)
    entry.stopAging = () => clearTimeout(timer)
  }

  function start(key: string, entry: Entry<Data>, ask: (signal: AbortSignal) => Promise<Data>): Promise<Data> {
    const abort = new AbortController()
    const running = { abort, promise: raceWithAbort(ask(abort.signal), abort.signal).then(accept, refuse) }
    entry.stopAging?.()
    entry.running = running
    tell()
    return running.promise

    function finish(): void {
      entry.running = undefined
      age(key, entry)
      tell()
    }
    function accept(data: Data): Data {
      entry.answer = { data, at: Date.now() }
      entry.hasFailed = false
      finish()
      return data
    }
    function refuse(error: unknown): never {
      // A request that was given up has been tidied up already.
      if (entry.running === running) {
        entry.hasFailed = true
        finish()
      }
      throw error
    }
  }

  function stop(entry: Entry<Data> | undefined): void {
    const { running } = entry ?? {}
    if (!entry || !running) return
    entry.running = undefined
    running.abort.abort()
  }

  function drop(key: string): void {
    const entry = entries.get(key)
    entries.delete(key)
    entry?.stopAging?.()
    stop(entry)
    tell()
  }

  return {
    async fetch(key, ask, maxAgeMs) {
      const entry = entries.get(key) ?? {}
      entries.set(key, entry)
      if (entry.running) return entry.running.promise
      const { answer } = entry
      if (!answer || ageMs(answer.at) >= maxAgeMs) return start(key, entry, ask)
      age(key, entry)
      return answer.data
    },
    read(key) {
      const { answer, running, hasFailed = false } = entries.get(key) ?? {}
      return { data: answer?.data, isFetching: running !== undefined, hasFailed }
    },
    write(key, data, atMs = Date.now()) {
      const entry = entries.get(key) ?? {}
      entries.set(key, entry)
      entry.answer = { data, at: atMs }
      age(key, entry)
      tell()
    },
    expire(key) {
      const answer = entries.get(key)?.answer
      if (answer) answer.at = -Infinity
    },
    cancel(key, { isBeginning } = { isBeginning: false }) {
      const names = isBeginning ? [...entries.keys()].filter((name) => name.startsWith(key)) : [key]
      for (const name of names) {
        const entry = entries.get(name)
        stop(entry)
        if (entry) age(name, entry)
      }
      tell()
    },
    remove: drop,
    clear: () => [...entries.keys()].forEach(drop),
    subscribe,
  }
}

/** Not everybody who is asked hears that the question was given up. */
function raceWithAbort<T>(answer: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(new QueryCancelled()), { once: true })
    answer.then(resolve, reject)
  })
}
