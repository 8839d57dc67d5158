/*
 * Fetches a release's consumption and feeds the viewer's like and favourite flags from it to the
 * shared engagement cache, tied to the session that asked.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import type { ContentResult } from './content-failure'
import { engagementCache } from './engagement-cache'
import { fetchReleaseConsumption, type ReleaseConsumption } from './release-consumption'

/** The same as the release's consumption; what it says of likes and favourites is remembered. */
export async function fetchEpisodeAccess(
  releaseId: string,
  shareToken?: string | null,
): Promise<ContentResult<ReleaseConsumption>> {
  const session = getConsumerSession()
  const lease = session.captureSession()
  // Opened before the request, with a check that can still notice a sign-out or a change of
  // session while the answer is under way.
  const accept = engagementCache.beginRead(() => Boolean(session.getAccessToken()) && lease.isCurrent())
  const result = await fetchReleaseConsumption(releaseId, shareToken)
  if (!result.ok) return result
  const { viewerLiked, viewerFavorited } = result.data
  // False is remembered as well; just an absent flag is skipped.
  if (viewerLiked !== undefined) accept(releaseId, 'like', viewerLiked)
  if (viewerFavorited !== undefined) accept(releaseId, 'favorite', viewerFavorited)
  return result
}
