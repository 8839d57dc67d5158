import { isAccessRefused } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { ageMs } from '@/platform/clock'
import { estimateResponseSize } from './response-size'

const MAX_ENTRIES = 64
const MAX_BYTES = 67_108_864
const EXPIRES_MS = 300_000
const FRESH_MS = 30_000

interface Entry {
  data?: unknown
  at: number
  size: number
  /** How often something had been cleared when the entry was made, or kept last. */
  epoch: number
  isMedia: boolean
  running?: Promise<unknown>
}

export type PromoResponseCache = ReturnType<typeof createPromoResponseCache>
type DeniedListener = (error: unknown) => void

class InactivePromoCacheError extends Error {
  /** So that it is taken for a refused request. */
  readonly status = 401

  constructor() {
    super('inactive promo cache')
  }
}

function carriesPicture(value: unknown): boolean {
  const isPicture = (part: unknown): boolean =>
    isObjectRecord(part) && typeof part.url === 'string' && part.url.startsWith('data:image/')
  return isPicture(value) || (isObjectRecord(value) && isPicture(value.data))
}

/**
 * Answers that screens ask for again and again. Old ones are shown at once while they are asked anew. Pictures don't age, and
 * are the first to go when room is needed.
 */
export function createPromoResponseCache(isLive: () => boolean) {
  /** The one that was used longest ago comes first. */
  const entries = new Map<string, Entry>()
  const listeners = new Map<string, Set<(value: never) => void>>()
  const deniedListeners = new Map<DeniedListener, number>()
  let total = 0
  let epoch = 0

  function requireLive(): void {
    if (isLive()) return
    clear()
    throw new InactivePromoCacheError()
  }

  function drop(key: string): void {
    total -= entries.get(key)?.size ?? 0
    entries.delete(key)
  }

  /** What was asked for before is not stored any more. */
  function clear(prefix = '', keepsMedia = false): void {
    epoch += 1
    for (const [key, entry] of entries) {
      if (!key.startsWith(prefix)) continue
      if (keepsMedia && entry.isMedia) entry.epoch = epoch
      else drop(key)
    }
  }

  function find(key: string): Entry | undefined {
    const entry = entries.get(key)
    if (!entry || !('data' in entry)) return undefined
    if (!entry.isMedia && ageMs(entry.at) >= EXPIRES_MS) {
      drop(key)
      return undefined
    }
    entries.delete(key)
    entries.set(key, entry)
    return entry
  }

  function makeRoom(): void {
    while (entries.size > MAX_ENTRIES || total > MAX_BYTES) {
      const [oldest = ''] = entries.keys()
      drop([...entries].find(([, entry]) => entry.isMedia)?.[0] ?? oldest)
    }
  }

  function store(key: string, entry: Entry, data: unknown): void {
    if (entries.get(key) !== entry || entry.epoch !== epoch) return
    const size = estimateResponseSize(data)
    if (size > MAX_BYTES) return drop(key)
    total += size - entry.size
    Object.assign(entry, { data, size, at: Date.now(), isMedia: carriesPicture(data) })
    makeRoom()
    listeners.get(key)?.forEach((listener) => listener(data as never))
  }

  async function load(key: string, entry: Entry, ask: () => Promise<unknown>): Promise<unknown> {
    // The caller's own synchronous steps come first, such as signing out.
    await Promise.resolve()
    requireLive()
    const data = await ask()
    requireLive()
    store(key, entry, data)
    return data
  }

  function start(key: string, entry: Entry, ask: () => Promise<unknown>, isBackground: boolean): Promise<unknown> {
    entry.epoch = epoch
    const running = load(key, entry, ask).finally(() => {
      if (entry.running === running) entry.running = undefined
    })
    entry.running = running
    running.catch((error: unknown) => {
      if (entries.get(key) !== entry || entry.epoch !== epoch || !isAccessRefused(error)) return
      clear()
      if (isBackground) [...deniedListeners.keys()].forEach((listener) => listener(error))
    })
    return running
  }

  async function read<T>(key: string, ask: () => Promise<T>, isForced = false, freshMs = FRESH_MS): Promise<T> {
    requireLive()
    const known = find(key)
    const isFresh = known && (known.isMedia || ageMs(known.at) < freshMs)
    if (isFresh && !isForced) return known.data as T
    const entry = known ?? entries.get(key) ?? { at: 0, size: 0, epoch, isMedia: false }
    entries.set(key, entry)
    const stale = known?.data
    const running = entry.running ?? start(key, entry, ask, Boolean(known) && !isForced)
    return (known && !isForced ? stale : running) as Promise<T>
  }

  return {
    /** Gives what is known, and asks anew when it is old. Those who read the same thing at the same time share an answer. */
    read,
    readCurrent<T>(key: string, ask: () => Promise<T>): Promise<T> {
      if (isLive()) drop(key)
      return read(key, ask, true)
    },
    peek<T>(key: string): T | null {
      requireLive()
      return (find(key)?.data as T | undefined) ?? null
    },
    put(key: string, value: unknown): void {
      requireLive()
      drop(key)
      const entry: Entry = { at: 0, size: 0, epoch, isMedia: false }
      entries.set(key, entry)
      store(key, entry, value)
    },
    clear,
    subscribe<T>(key: string, listener: (value: T) => void): () => void {
      const own = listeners.get(key) ?? new Set()
      listeners.set(key, own.add(listener))
      return () => {
        own.delete(listener)
        if (own.size === 0 && listeners.get(key) === own) listeners.delete(key)
      }
    },
    /** Hears of a refusal that has no reader any more, because an older answer was given to them. */
    subscribeDenied(listener: DeniedListener): () => void {
      deniedListeners.set(listener, (deniedListeners.get(listener) ?? 0) + 1)
      return () => {
        const left = (deniedListeners.get(listener) ?? 0) - 1
        if (left > 0) deniedListeners.set(listener, left)
        else deniedListeners.delete(listener)
      }
    },
  }
}
