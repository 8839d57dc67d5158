import type { ViewerRelationship } from '@/features/consume/content/profile-page'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { createFriendRequest } from './friend-requests'
import { settleFriendRequestAction, type RelationAction } from './relation-action'

export interface AskingOperations {
  requestFriend: typeof createFriendRequest
  /** How the server says that both stand; null when it can't be told. */
  relationTo?(userId: string): Promise<ViewerRelationship | null>
}

export const ASKING: AskingOperations = {
  async requestFriend(userId) {
    const result = await createFriendRequest(userId)
    invalidateProfileCache(userId)
    return result
  },
  async relationTo(userId) {
    const profile = await fetchPublicProfile(userId)
    return profile.ok ? profile.data.viewerRelationship : null
  },
}

/** Asks whom the action is about to be friends, and gives the action as it stands on the server then. */
export async function askToBeFriends(
  action: RelationAction,
  { requestFriend, relationTo }: AskingOperations = ASKING,
): Promise<RelationAction> {
  const result = await requestFriend(action.subjectId)
  if (!result.ok && result.kind === 'duplicate') return { ...action, phase: 'blocked', message: result.message }
  const settled = settleFriendRequestAction(action, result)
  if (settled.phase !== 'unknown') return settled
  // The answer was lost; the request may have arrived.
  const relation = await relationTo?.(action.subjectId)
  if (!relation) return settled
  if (relation.friend) return { ...settled, phase: 'blocked', message: '你们已经是好友' }
  return { ...settled, phase: relation.outgoingPending ? 'pending' : 'rejected' }
}
