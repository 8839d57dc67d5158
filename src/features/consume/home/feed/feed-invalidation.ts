import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { friendListChanges } from '@/features/share/friends/friend-list-changes'
import { getPageCache, PAGE_CACHE_DOMAIN_FEED } from '@/platform/page-cache'
import { loadFeedCacheToken, rotateFeedCacheToken } from './feed-cache-token'
import { createFeedPageCache, feedCacheOwnerKey } from './feed-page-cache'
import { raiseBlacklistFeedGeneration } from './feed-scope'
import { getHomeFeedStore } from './home-feed-store'
import { setHomeTabIntent } from './home-tab-intent'

/** Feeds that load anew after somebody was blocked. */
export const feedInvalidationListeners = new Set<() => void>()

/** Call it once the server has confirmed that somebody was blocked or is no longer. Never fails. */
export async function invalidateFeedAfterBlacklistChange(): Promise<void> {
  friendListChanges.tell()
  // A block ends a follow, and the me tab counts those.
  notifyWorkListsChanged('profile')
  raiseBlacklistFeedGeneration()
  await rotateFeedCacheToken()
  await getPageCache()
    .removeDomain(PAGE_CACHE_DOMAIN_FEED)
    .catch(() => undefined)
  for (const listener of Array.from(feedInvalidationListeners)) {
    try {
      listener()
    } catch {
      // The other feeds still have to hear of it.
    }
  }
}

/** Call it when somebody may be followed now, or no longer: what the phone keeps of the follow feed doesn't know of it. */
export async function invalidateFollowFeed(): Promise<void> {
  const { feedTab, mode } = getHomeFeedStore().getSnapshot()
  // The viewer of an empty follow feed has gone to look for people, and comes back to it.
  if (feedTab === 'follow' && mode === 'empty') setHomeTabIntent('follow')
  const [owner, token] = [feedCacheOwnerKey('follow'), await loadFeedCacheToken()]
  if (owner && token) await createFeedPageCache(getPageCache()).drop('follow', `${owner}.${token}`)
}
