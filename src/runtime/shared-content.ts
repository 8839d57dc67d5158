import type { ShareConnections } from '@/features/share/share-connections'
import { getAccountState } from '@/features/account/account-state'
import type { ReleaseCard } from '@/features/consume/content/release-card'

/** What is shown of works, people and premieres by those who share or report them. Each is loaded when first asked for. */

type Answers = Required<ShareConnections>

export const fetchPromoPoster: Answers['fetchPromoPoster'] = async (releaseId) => {
  const { fetchPromoPreview } = await import('@/features/consume/content/release-card')
  const result = await fetchPromoPreview(releaseId)
  return (result.ok && result.data.posterUrl) || undefined
}

export const fetchProfile: Answers['fetchProfile'] = async (userId, { isFresh }) => {
  const { fetchPublicProfile, invalidateProfileCache } = await import('@/features/consume/content/public-profile')
  if (isFresh) invalidateProfileCache(userId)
  const result = await fetchPublicProfile(userId)
  return result.ok ? result.data : undefined
}

export const fetchPremiere: Answers['fetchPremiere'] = async (premiereId) => {
  const { fetchPremierePublicDetail } = await import('@/features/launch/premiere-entry-api')
  const result = await fetchPremierePublicDetail({ premiereId })
  return result.ok ? result.data : undefined
}

export const fetchInterviewTitle: Answers['fetchInterviewTitle'] = async (inviteId) => {
  const { fetchInterviewInvite } = await import('@/features/create/interviews/invitation/invitation-api')
  const result = await fetchInterviewInvite(inviteId)
  return result.ok && result.data.inviteState === 'active' ? result.data.interview.title : undefined
}

export const fetchFriends: Answers['fetchFriends'] = async ({ query, page }) => {
  const { listRelationships } = await import('@/features/social/relations/relationship-page')
  return listRelationships({ tab: 'friends', sort: 'recent', query, page, pageSize: 20 })
}

const running = new Map<string, Promise<ReleaseCard | undefined>>()

/**
 * The card with its owner and its counts, for all who share the work or report it. The share panel asks for both at the
 * same time: they come with one request.
 */
export function fetchRelease(releaseId: string, capabilityToken?: string): Promise<ReleaseCard | undefined> {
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
