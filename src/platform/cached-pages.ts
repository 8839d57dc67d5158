import { isObjectRecord } from '@/lib/object-record'

export const PAGE_CACHE_PREFIX = 'lumo.cache.'

/** Voice recordings of the premiere ceremony. They share the prefix, but losing one would lose a user's work. */
const FOREIGN_PREFIXES = ['draft', 'submitted', 'retired'].map((kind) => `lumo.cache.premiere-ceremony.${kind}.`)

export function isPageCacheKey(key: string, prefix = PAGE_CACHE_PREFIX): boolean {
  return key.startsWith(prefix) && !FOREIGN_PREFIXES.some((foreign) => key.startsWith(foreign))
}

export interface CachedPage {
  /** The version of the data's shape. */
  v: number
  /** When it was written, and how long it may be shown, in ms. */
  t: number
  ttl: number
  data: unknown
}

export function isCachedPage(value: unknown): value is CachedPage {
  return isObjectRecord(value) && Number.isFinite(value.t) && isTimeToLive(value.ttl)
}

export function isTimeToLive(value: unknown): boolean {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
}
