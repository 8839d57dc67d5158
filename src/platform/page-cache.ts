/*
 * Keeps page snapshots in storage, each under a key built from prefix, domain, key and version,
 * with its write time and lifetime beside the data. A read hands the data out after checking
 * shape, version and age, and deletes an entry that has expired. Bulk removal goes through the
 * stored keys and picks by how they start. Rejections from the storage end as false, null or
 * nothing. The switch is asked anew at each operation, so one instance follows it without being
 * rebuilt.
 */
import { readBuildSetting } from '@/lib/build-settings'
import { isCachedPage, isPageCacheKey, isTimeToLive, PAGE_CACHE_PREFIX, type CachedPage } from './cached-pages'
import { ageMs } from './clock'
import { createStorageKeyLister, type StorageKeyLister } from './storage'

export const PAGE_CACHE_DOMAIN_FEED = 'feed'
export const PAGE_CACHE_DOMAIN_SUPPORT_FAQS = 'support.faqs'
export const PAGE_CACHE_DOMAIN_WORKS = 'works'
export const PAGE_CACHE_DOMAIN_PROFILE = 'profile'
export const PAGE_CACHE_DOMAIN_RELEASE_CARD = 'release.card'
export const PAGE_CACHE_DOMAIN_NOVEL_DETAIL = 'novel.detail'
export const PAGE_CACHE_DOMAIN_OUTLINES = 'outlines'
export const PAGE_CACHE_DOMAIN_PREMIERE_HUB = 'premiere.hub'
export const PAGE_CACHE_DOMAIN_MESSAGES_HUB = 'social.messagesHub'
export const PAGE_CACHE_DOMAIN_CONVERSATIONS = 'social.conversations'
export const PAGE_CACHE_DOMAIN_NOTIFICATIONS = 'social.notifications'
export const PAGE_CACHE_DOMAIN_CREATE_CHAT = 'create.chat'
export const PAGE_CACHE_DOMAIN_CREATE_ASSETS_VIEW = 'create.assetsView'

/**
 * 5 minutes: 5 × 60 × 1000.
 */
export const PAGE_CACHE_TTL_MS = 300_000
/**
 * 7 days: 7 × 86,400,000.
 */
export const PAGE_CACHE_LONG_TTL_MS = 604_800_000

/** Snapshots of server data that let a page show its last content at once. No operation throws or rejects. */
export interface PageCache {
  /** `version` is that of the data's shape: an entry of another version is not found. */
  write(domain: string, key: string, version: number, data: unknown, ttlMs: number): Promise<boolean>
  read(domain: string, key: string, version: number): Promise<{ data: unknown } | null>
  drop(domain: string, key: string, version: number): Promise<void>
  removeDomain(domain: string): Promise<void>
  clearAll(): Promise<void>
}

export interface PageCacheOptions {
  adapter?: StorageKeyLister
  prefix?: string
  enabled?: () => boolean
}

export function createPageCache(options: PageCacheOptions = {}): PageCache {
  const { adapter = createStorageKeyLister(), prefix = PAGE_CACHE_PREFIX, enabled = () => true } = options
  // For example `feed`, `home` and 2 give the prefix followed by `feed.home.v2`. A new version is
  // thus stored beside the old one and doesn't replace it.
  const keyOf = (domain: string, key: string, version: number): string => `${prefix}${domain}.${key}.v${version}`
  const remove = (key: string): Promise<void> => adapter.remove(key).catch(() => undefined)

  async function removeAll(start: string): Promise<void> {
    if (!enabled()) return
    const keys = await adapter.listKeys().catch(() => [])
    // `remove` swallows its own failure, so one key that can't be removed doesn't cut short the
    // wait for the others.
    await Promise.all(keys.filter((key) => key.startsWith(start) && isPageCacheKey(key, prefix)).map(remove))
  }

  return {
    async write(domain, key, version, data, ttlMs) {
      if (!enabled() || !isTimeToLive(ttlMs)) return false
      const entry: CachedPage = { v: version, t: Date.now(), ttl: ttlMs, data }
      return adapter.write(keyOf(domain, key, version), entry).then(
        () => true,
        () => false,
      )
    },
    async read(domain, key, version) {
      if (!enabled()) return null
      const entry = await adapter.read(keyOf(domain, key, version)).catch(() => null)
      if (!isCachedPage(entry) || entry.v !== version) return null
      // An entry written with 300,000 ms is still given out at an age of 299,999 and is dropped at
      // 300,000.
      if (ageMs(entry.t) < entry.ttl) return { data: entry.data }
      await remove(keyOf(domain, key, version))
      return null
    },
    async drop(domain, key, version) {
      if (enabled()) await remove(keyOf(domain, key, version))
    },
    // The closing dot keeps `create.chat` from also matching a domain such as `create.chatter`. A
    // shorter `social` does match the start of `social.messagesHub` keys.
    removeDomain: (domain) => removeAll(`${prefix}${domain}.`),
    clearAll: () => removeAll(prefix),
  }
}

let pageCache: PageCache | undefined

export function getPageCache(): PageCache {
  pageCache ??= createPageCache({ enabled: () => readBuildSetting('LUMO_PAGE_CACHE') !== 'off' })
  return pageCache
}
