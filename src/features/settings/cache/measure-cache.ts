/*
 * Adds up the sizes of cached pages, covers and the phone's resource cache. measureCacheStatistics
 * first opens a read-only snapshot of the storage, so that the pages and the default cover cache
 * see the same keys and share their reads. A failure comes back as a result with a message rather
 * than as a throw.
 */
import { isPageCacheKey } from '@/platform/cached-pages'
import { createCoverFileCache, type CoverFileCache } from '@/platform/cover-file-cache'
import type { StorageKeyLister } from '@/platform/storage'
import { runtimeResourceCache, type ResourceCache } from './runtime-resource-cache'

export interface CacheStatistics {
  totalBytes: number
  imageBytes: number
  videoBytes: number
  otherBytes: number
  /** All of it, as people read it. */
  label: string
}

export interface CacheSources {
  coverCache?: Pick<CoverFileCache, 'listBytes' | 'clearAll'>
  resourceCache?: ResourceCache
}

export type CacheResult<T> = { ok: true; data: T } | { ok: false; message: string }

const MEGABYTE = 1024 * 1024
/** So long the page may stand still while its cache is measured. */
const SLICE_MS = 8

export function formatCacheSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  // Kilobytes round up, so 1 byte reads 1 KB and 1,048,575 bytes read 1024 KB; from 1,048,576 on
  // it is 1.0 MB.
  return bytes < MEGABYTE ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / MEGABYTE).toFixed(1)} MB`
}

/** The storage as it was a moment ago. Everything is read once, however many ask for it. */
async function openSnapshot(storage: StorageKeyLister): Promise<StorageKeyLister> {
  const keys = await storage.listKeys()
  const known = new Set(keys)
  const reads = new Map<string, Promise<unknown>>()
  const refuse = async (): Promise<never> => {
    throw new Error('cache_statistics_are_read_only')
  }
  return {
    listKeys: async () => [...keys],
    async read(key) {
      if (!known.has(key)) return null
      // The promise is kept, not the value, so a second reader that comes before the first answer
      // doesn't read again.
      const value = reads.get(key) ?? storage.read(key)
      reads.set(key, value)
      return value
    },
    write: refuse,
    remove: refuse,
  }
}

/**
 * Counts the UTF-8 bytes of the value's JSON. What JSON can't write, such as an object that
 * contains itself, counts as 0.
 */
function sizeOf(value: unknown): number {
  try {
    return new TextEncoder().encode(JSON.stringify(value)).length
  } catch {
    return 0
  }
}

/** There may be several megabytes, and somebody may be scrolling. */
async function measurePages(storage: StorageKeyLister): Promise<number> {
  let bytes = 0
  let pauseAt = performance.now() + SLICE_MS
  for (const key of (await storage.listKeys()).filter((one) => isPageCacheKey(one))) {
    bytes += sizeOf(await storage.read(key))
    // Once 8 ms are used up, the loop waits for a timer, which lets the page draw and take input,
    // and then starts a new slice.
    if (performance.now() < pauseAt) continue
    await new Promise((resolve) => setTimeout(resolve))
    pauseAt = performance.now() + SLICE_MS
  }
  return bytes
}

export async function measureCacheStatistics(
  storage: StorageKeyLister,
  sources: CacheSources = {},
): Promise<CacheResult<CacheStatistics>> {
  try {
    const snapshot = await openSnapshot(storage)
    const { coverCache = createCoverFileCache({ adapter: snapshot }), resourceCache = runtimeResourceCache } = sources
    const pageBytes = await measurePages(snapshot)
    // A cover cache that fails counts as 0, but a failing resource cache makes the whole
    // measurement fail.
    const imageBytes = await coverCache.listBytes().catch(() => 0)
    const otherBytes = pageBytes + (await resourceCache.readBytes())
    const totalBytes = imageBytes + otherBytes
    return { ok: true, data: { totalBytes, imageBytes, videoBytes: 0, otherBytes, label: formatCacheSize(totalBytes) } }
  } catch {
    return { ok: false, message: '暂时无法读取缓存，请稍后重试' }
  }
}
