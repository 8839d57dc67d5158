import { ageMs } from '@/platform/clock'
import { inactiveRead } from './inactive-read'
import type { ReadKey } from './person-operations'

/** What the creator looks at, what they will look at next, and what may be wanted later. */
const PRIORITIES = ['selected', 'foreground', 'background'] as const
export type ReadPriority = (typeof PRIORITIES)[number]

const LASTS_MS = 300_000
const MAX_ENTRIES = 64

/** These depend on nothing but their key. All others age with the library and with the production. */
const IMMUTABLE: ReadonlySet<string> = new Set(['selected-view', 'person-image', 'view-image', 'generation-image'])

interface Job {
  priority: ReadPriority
  isImmutable: boolean
  isValid(): boolean
  run(): Promise<void>
  cancel(): void
}

interface Entry {
  promise: Promise<unknown>
  isImmutable: boolean
  /** Missing once it has started. */
  job?: Job
  /** Missing until it has ended. */
  endedAt?: number
}

const rank = (priority: ReadPriority): number => PRIORITIES.indexOf(priority)

export type PersonReadQueue = ReturnType<typeof createPersonReadQueue>

/** Lets few reads run at once, the most urgent first. Calls for the same thing share one read. */
export function createPersonReadQueue(isActive: () => boolean, maxRunning: number, maxBackground: number) {
  const entries = new Map<string, Entry>()
  let waiting: Job[] = []
  let epoch = 0
  let metadataEpoch = 0
  /** Those that somebody waits for. */
  const running = new Set<Job>()

  /** Before the first one that is less urgent, or before all that are as urgent. */
  function enqueue(job: Job, isFirst = false): void {
    const limit = rank(job.priority) + (isFirst ? 0 : 1)
    const at = waiting.findIndex((other) => rank(other.priority) >= limit)
    waiting.splice(at < 0 ? waiting.length : at, 0, job)
  }

  function hurry(job: Job | undefined, priority: ReadPriority): void {
    if (!job || rank(priority) >= rank(job.priority)) return
    waiting = waiting.filter((other) => other !== job)
    job.priority = priority
    enqueue(job, true)
    pump()
  }

  const isInBackground = ({ priority }: Job): boolean => priority === 'background'

  function pump(): void {
    while (running.size < maxRunning && isActive()) {
      const isBackgroundFull = [...running].filter(isInBackground).length >= maxBackground
      const next = waiting.findIndex((job) => !isInBackground(job) || !isBackgroundFull)
      const [job] = next < 0 ? [] : waiting.splice(next, 1)
      if (!job) return
      void start(job)
    }
  }

  async function start(job: Job): Promise<void> {
    running.add(job)
    await job.run()
    running.delete(job)
    pump()
  }

  function makeRoom(kept: Entry): void {
    for (const [name, entry] of entries) {
      if (entries.size <= MAX_ENTRIES) return
      if (entry !== kept && entry.endedAt !== undefined) entries.delete(name)
    }
  }

  function add<T>(name: string, isImmutable: boolean, load: () => Promise<T>, priority: ReadPriority): Promise<T> {
    const [ownEpoch, ownMetadataEpoch] = [epoch, metadataEpoch]
    const isValid = (): boolean =>
      epoch === ownEpoch && (isImmutable || metadataEpoch === ownMetadataEpoch) && isActive()
    let settle!: { resolve(value: T): void; reject(failure: unknown): void }
    const promise = new Promise<T>((resolve, reject) => (settle = { resolve, reject }))
    const entry: Entry = { promise, isImmutable }
    const forget = (): void => void (entries.get(name) === entry && entries.delete(name))

    async function run(): Promise<void> {
      entry.job = undefined
      try {
        if (!isValid()) throw inactiveRead()
        await Promise.resolve()
        const value = await load()
        if (!isValid()) throw inactiveRead()
        entry.endedAt = Date.now()
        makeRoom(entry)
        settle.resolve(value)
      } catch (failure) {
        forget()
        settle.reject(failure)
      }
    }
    const job: Job = { priority, isImmutable, isValid, run, cancel: () => settle.reject(inactiveRead()) }
    entry.job = job
    entries.set(name, entry)
    enqueue(job)
    pump()
    return promise
  }

  /** Ends what waits, and forgets what hasn't ended. What runs ends without being heard. */
  function drop(isDropped: (one: { isImmutable: boolean }) => boolean, isForgotten = isUnfinished): void {
    const cancelled = waiting.filter(isDropped)
    waiting = waiting.filter((job) => !isDropped(job))
    for (const [name, entry] of entries) if (isDropped(entry) && isForgotten(entry)) entries.delete(name)
    cancelled.forEach((job) => job.cancel())
  }
  const isUnfinished = (entry: Entry): boolean => entry.endedAt === undefined

  /** Reads on a connection that has died must not hold up those that come after them. */
  function beginAnew(): void {
    epoch += 1
    running.clear()
  }

  return {
    read<T>(key: ReadKey, load: () => Promise<T>, isForced = false, priority: ReadPriority = 'foreground'): Promise<T> {
      if (!isActive()) return Promise.reject(inactiveRead())
      const name = JSON.stringify(key)
      const known = entries.get(name)
      const isFresh = known && (known.endedAt === undefined || ageMs(known.endedAt) < LASTS_MS)
      if (!isFresh || isForced) return add(name, IMMUTABLE.has(key[0]), load, priority)
      hurry(known.job, priority)
      return known.promise as Promise<T>
    },
    /** Everything has changed. */
    clear(): void {
      beginAnew()
      drop(
        () => true,
        () => true,
      )
    },
    /** Nobody looks any more. What has ended can be shown again. */
    suspend(): void {
      beginAnew()
      drop(() => true)
    },
    /** Persons have changed, but no picture has. */
    invalidateMetadata(): void {
      metadataEpoch += 1
      drop(({ isImmutable }) => !isImmutable)
    },
  }
}
