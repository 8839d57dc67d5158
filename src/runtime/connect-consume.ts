import { shareConnections, type SharedReleaseCard } from '@/features/share/share-connections'
import { safetyConnections } from '@/features/support/safety-connections'
import { neighbours } from './neighbours'

/** Works and people for everything that shows or shares them. Each is loaded when it is first asked for. */
export function connectConsume(): void {
  neighbours.startupFeed = {
    prefetch: () =>
      void import('@/features/consume/home/feed/home-feed-page').then((feed) => feed.prefetchStartupFeed()),
  }
  shareConnections.fetchRelease = fetchSharedRelease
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
  safetyConnections.fetchReleaseOwner = async (releaseId, capabilityToken) => {
    const { fetchReleaseCard } = await import('@/features/consume/content/release-card')
    const result = await fetchReleaseCard(releaseId, capabilityToken)
    return result.ok ? result.data : undefined
  }
  safetyConnections.refreshAfterBlock = async () => {
    const { invalidateFeedAfterBlacklistChange } = await import('@/features/consume/home/feed/feed-invalidation')
    await invalidateFeedAfterBlacklistChange()
  }
}

async function fetchSharedRelease(releaseId: string, capabilityToken?: string): Promise<SharedReleaseCard | undefined> {
  const [{ fetchReleaseConsumption }, { fetchReleaseCard }] = await Promise.all([
    import('@/features/consume/content/release-consumption'),
    import('@/features/consume/content/release-card'),
  ])
  const [consumption, card] = await Promise.all([
    fetchReleaseConsumption(releaseId, capabilityToken),
    fetchReleaseCard(releaseId, capabilityToken),
  ])
  if (!consumption.ok || !card.ok) return undefined
  const { likeCount, favoriteCount } = consumption.data
  return { ...card.data, likeCount: likeCount ?? 0, favoriteCount: favoriteCount ?? 0 }
}
