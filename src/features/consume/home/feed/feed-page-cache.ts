import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { PAGE_CACHE_DOMAIN_FEED, type PageCache } from '@/platform/page-cache'
import { decodeFeedEnvelope, type FeedEnvelope } from '../../content/feed-envelope'
import type { FeedItem } from '../../content/feed-item'
import type { FeedTab } from './home-feed-page'

const FEED_CACHE_VERSION: Record<FeedTab, number> = { recommend: 2, follow: 1 }
const HOME_FEED_CACHE_TTL_MS = 900_000

/** Null while nothing may be cached. Guests and users never share an entry. */
export function feedCacheOwnerKey(tab: FeedTab): string | null {
  if (minorModeEnabled.value) return null
  if (!hasConsumerSession()) return `${tab}.guest`
  const accountId = getAccountState().getAccountId()
  return accountId ? `${tab}.user.${encodeURIComponent(accountId)}` : null
}

/** The first page of a tab as it was the last time. It is kept in the form of a reply, and read like one. */
export function createFeedPageCache(cache: PageCache) {
  return {
    async read(tab: FeedTab, key: string): Promise<FeedEnvelope | null> {
      const entry = await cache.read(PAGE_CACHE_DOMAIN_FEED, key, FEED_CACHE_VERSION[tab])
      try {
        return entry && decodeFeedEnvelope(entry.data)
      } catch {
        return null
      }
    },
    async write(tab: FeedTab, key: string, { envelope, items }: FeedEnvelope): Promise<void> {
      const { nextCursor, asOf, total } = envelope
      const data = { items: items.map(withoutFirstFrame), nextCursor, asOf, total }
      await cache.write(PAGE_CACHE_DOMAIN_FEED, key, FEED_CACHE_VERSION[tab], data, HOME_FEED_CACHE_TTL_MS)
    },
    drop: (tab: FeedTab, key: string): Promise<void> =>
      cache.drop(PAGE_CACHE_DOMAIN_FEED, key, FEED_CACHE_VERSION[tab]),
  }
}

/** Its signature ends long before the entry does. */
function withoutFirstFrame(item: FeedItem): FeedItem {
  if (item.itemType !== 'content' || !item.previewPlayback?.firstFramePath) return item
  const previewPlayback = { ...item.previewPlayback }
  delete previewPlayback.firstFramePath
  return { ...item, previewPlayback }
}
