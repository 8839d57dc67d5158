import { tellFailure } from '@/features/account/tell-failure'
import type { ViewerRelationship } from '@/features/consume/content/profile-page'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { createFriendRequest } from './friend-requests'
import { describeRelationFailure, settleFriendRequestAction, type RelationAction } from './relation-action'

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

const UNSETTLED = '申请结果待确认，请到“我的申请”查看'

/**
 * Asks whom the action is about to be friends, and gives the action as it stands on the server then. Their name is for who has
 * gone on; the page itself tells what came of it.
 */
export async function askToBeFriends(
  action: RelationAction,
  name: string,
  operations: AskingOperations = ASKING,
): Promise<RelationAction> {
  const asking = ask(action, operations)
  const problem = asking.then(({ settled, areFriends }) =>
    settled.phase === 'pending' || areFriends ? null : describeRelationFailure(settled),
  )
  await tellFailure(name, problem, () => true)
  return (await asking).settled
}

interface Asked {
  settled: RelationAction
  /** Both have asked each other. */
  areFriends?: boolean
}

async function ask(action: RelationAction, { requestFriend, relationTo }: AskingOperations): Promise<Asked> {
  const result = await requestFriend(action.subjectId)
  if (!result.ok && result.kind === 'duplicate') {
    return { settled: { ...action, phase: 'blocked', message: result.message }, areFriends: true }
  }
  const settled = settleFriendRequestAction(action, result)
  if (settled.phase !== 'unknown') return { settled }
  // The answer was lost; the request may have arrived.
  const relation = await relationTo?.(action.subjectId)
  if (!relation) return { settled: { ...settled, message: UNSETTLED } }
  if (relation.friend) return { settled: { ...settled, phase: 'blocked', message: '你们已经是好友' }, areFriends: true }
  return { settled: { ...settled, phase: relation.outgoingPending ? 'pending' : 'rejected' } }
}
