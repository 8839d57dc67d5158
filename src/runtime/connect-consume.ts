/*
 * Fills the connection objects of the share, safety and startup code with functions that import
 * their module when called. Callers thus depend on the connections alone, and the first call bears
 * the loading time.
 */
import { shareConnections } from '@/features/share/share-connections'
import { safetyConnections } from '@/features/support/safety-connections'
import { neighbours } from './neighbours'

const content = () => import('./shared-content')

/** Works and people for everything that shows or shares them. Nothing of it is loaded before it is asked for. */
export function connectConsume(): void {
  neighbours.startupFeed = {
    // Returns at once without waiting for the import, so the first navigation isn't held up.
    prefetch: () =>
      void import('@/features/consume/home/feed/home-feed-page').then((feed) => feed.prefetchStartupFeed()),
  }
  // The properties go into the existing object, so modules that imported it earlier see them too.
  Object.assign(shareConnections, {
    fetchRelease: async (id, token) => (await content()).fetchRelease(id, token),
    fetchPromoPoster: async (id) => (await content()).fetchPromoPoster(id),
    fetchProfile: async (id, options) => (await content()).fetchProfile(id, options),
    fetchPremiere: async (id) => (await content()).fetchPremiere(id),
    fetchInterviewTitle: async (id) => (await content()).fetchInterviewTitle(id),
    fetchFriends: async (page) => (await content()).fetchFriends(page),
  } satisfies typeof shareConnections)
  // The same reader as fetchRelease above; the owner is part of its answer.
  safetyConnections.fetchReleaseOwner = async (id, token) => (await content()).fetchRelease(id, token)
  safetyConnections.refreshAfterBlock = async () => {
    const { invalidateFeedAfterBlacklistChange } = await import('@/features/consume/home/feed/feed-invalidation')
    await invalidateFeedAfterBlacklistChange()
  }
}
