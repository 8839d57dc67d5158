import { invalidateFriendListCache } from '@/features/share/friends/friend-pages'
import { getPageCache, PAGE_CACHE_DOMAIN_FEED } from '@/platform/page-cache'
import { rotateFeedCacheToken } from './feed-cache-token'
import { raiseBlacklistFeedGeneration } from './feed-scope'

/** Feeds that load anew after somebody was blocked. */
export const feedInvalidationListeners = new Set<() => void>()

/** Call it once the server has confirmed that somebody was blocked or is no longer. Never fails. */
export async function invalidateFeedAfterBlacklistChange(): Promise<void> {
  invalidateFriendListCache()
  raiseBlacklistFeedGeneration()
  await rotateFeedCacheToken()
  await getPageCache()
    .removeDomain(PAGE_CACHE_DOMAIN_FEED)
    .catch(() => undefined)
  for (const listener of [...feedInvalidationListeners]) {
    try {
      listener()
    } catch {
      // The other feeds still have to hear of it.
    }
  }
}
