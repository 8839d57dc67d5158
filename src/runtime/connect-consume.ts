import { getAccountState } from '@/features/account/account-state'
import type { ReleaseCard } from '@/features/consume/content/release-card'
import { shareConnections } from '@/features/share/share-connections'
import { safetyConnections } from '@/features/support/safety-connections'
import { neighbours } from './neighbours'

/** Works and people for everything that shows or shares them. Each is loaded when it is first asked for. */
export function connectConsume(): void {
  neighbours.startupFeed = {
    prefetch: () =>
      void import('@/features/consume/home/feed/home-feed-page').then((feed) => feed.prefetchStartupFeed()),
  }
  shareConnections.fetchRelease = fetchRelease
  shareConnections.fetchPromoPoster = async (releaseId) => {
    const { fetchPromoPreview } = await import('@/features/consume/content/release-card')
    const result = await fetchPromoPreview(releaseId)
    return (result.ok && result.data.posterUrl) || undefined
  }
  shareConnections.fetchProfile = async (userId, { isFresh }) => {
    const { fetchPublicProfile, invalidateProfileCache } = await import('@/features/consume/content/public-profile')
    if (isFresh) invalidateProfileCache(userId)
    const result = await fetchPublicProfile(userId)
    return result.ok ? result.data : undefined
  }
  shareConnections.fetchPremiere = async (premiereId) => {
    const { fetchPremierePublicDetail } = await import('@/features/launch/premiere-entry-api')
    const result = await fetchPremierePublicDetail({ premiereId })
    return result.ok ? result.data : undefined
  }
  shareConnections.fetchFriends = async ({ query, page }) => {
    const { listRelationships } = await import('@/features/social/relations/relationship-page')
    return listRelationships({ tab: 'friends', sort: 'recent', query, page, pageSize: 20 })
  }
  safetyConnections.fetchReleaseOwner = fetchRelease
  safetyConnections.refreshAfterBlock = async () => {
    const { invalidateFeedAfterBlacklistChange } = await import('@/features/consume/home/feed/feed-invalidation')
    await invalidateFeedAfterBlacklistChange()
  }
}

const running = new Map<string, Promise<ReleaseCard | undefined>>()

/**
 * The card with its owner and its counts, for all who share the work or report it. The share panel asks for both at the
 * same time: they come with one request.
 */
function fetchRelease(releaseId: string, capabilityToken?: string): Promise<ReleaseCard | undefined> {
  const key = JSON.stringify([getAccountState().getSessionGeneration(), releaseId, capabilityToken])
  const request = running.get(key) ?? readRelease(releaseId, capabilityToken).finally(() => running.delete(key))
  running.set(key, request)
  return request
}

async function readRelease(releaseId: string, capabilityToken?: string): Promise<ReleaseCard | undefined> {
  const { fetchReleaseCard } = await import('@/features/consume/content/release-card')
  const result = await fetchReleaseCard(releaseId, capabilityToken)
  return result.ok ? result.data : undefined
}
