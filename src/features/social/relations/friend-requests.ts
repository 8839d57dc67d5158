/*
 * Sends, accepts, rejects and withdraws friend requests, and hands back a result value for refused
 * input, an unclear reply and a failed call alike. A blank id ends as an 'invalid' failure before
 * anything is sent. After that a call counts as done only when its reply names a request and the
 * state that was wanted, while errors go through `mapRelationshipError`. When a reply shows that
 * two people are friends, the cached friend list is dropped, as it may lack the new one.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isPublicUserId } from '@/features/consume/content/public-user-id'
import { invalidateFriendListCache } from '@/features/share/friends/friend-pages'
import { isObjectRecord } from '@/lib/object-record'
import { postOrder } from '../post-order'
import { decodeFriendRequestAck, type FriendRequestAck } from './relationship-acks'
import {
  mapRelationshipError,
  relationshipFailure,
  socialErrorCode,
  type RelationshipResult,
} from './relationship-failure'

type RequestResult = RelationshipResult<FriendRequestAck>

const REQUESTS = '/api/v1/friend-requests'
const WITHDRAWAL_UNKNOWN = '撤回结果待确认'

/** Succeeds only with a request that now waits for the other one. */
export async function createFriendRequest(targetUserId: string): Promise<RequestResult> {
  const id = targetUserId.trim()
  return id ? ask({ targetUserId: id }) : relationshipFailure('invalid', '缺少用户标识')
}

/** The same for somebody of whom only the nine-digit number is known. */
export async function createFriendRequestByPublicId(publicUserId: string): Promise<RequestResult> {
  const id = publicUserId.trim()
  return isPublicUserId(id) ? ask({ publicUserId: id }) : relationshipFailure('invalid', '请输入正确的 9 位Tavlo号')
}

async function ask(whom: Record<string, string>): Promise<RequestResult> {
  try {
    return readSentRequest(await postOrder(REQUESTS, whom), '好友申请结果状态未知')
  } catch (error) {
    return mapRelationshipError(error, '好友申请结果未知，请重试')
  }
}

/** The other person may have asked first: then both are friends already. */
export function readSentRequest(data: unknown, unknownState: string): RequestResult {
  const ack = decodeFriendRequestAck(data)
  // A reply that can't be decoded keeps the decoder's own failure. Of the decoded states,
  // 'pending' is the one that counts as sent.
  if (!ack.ok || ack.data.state === 'pending') return ack
  if (ack.data.state === 'rejected') return relationshipFailure('unknown', unknownState)
  // Only 'accepted' gets this far. The friendship may be newer than the cached list, so the cache
  // goes although the caller receives a failure.
  invalidateFriendListCache()
  return relationshipFailure('duplicate', '你们已经是好友')
}

export async function acceptFriendRequest(requestId: string): Promise<RequestResult> {
  const id = requestId.trim()
  if (!id) return relationshipFailure('invalid', '缺少好友申请标识')
  try {
    // Naming 'accepted' turns a reply of 'pending' or 'rejected' into an 'unknown' failure, which
    // leaves the friend list cache alone.
    const ack = decodeFriendRequestAck(await postOrder(`${REQUESTS}/accept`, { requestId: id }), 'accepted')
    if (ack.ok) invalidateFriendListCache()
    return ack
  } catch (error) {
    return mapRelationshipError(error, '接受好友申请结果未知，请重试')
  }
}

export async function rejectFriendRequest(requestId: string, reason: string): Promise<RequestResult> {
  if (!requestId.trim() || !reason.trim()) {
    return relationshipFailure('invalid', '好友申请标识和拒绝原因不能为空')
  }
  try {
    const data = await postOrder(`${REQUESTS}/reject`, { requestId, reason })
    // The reply has to repeat the very id that was sent. Anything else leaves the outcome open,
    // even if the call itself went through.
    const isRejected = isObjectRecord(data) && data.requestId === requestId && data.state === 'rejected'
    if (!isRejected) return relationshipFailure('unknown', '拒绝结果缺少服务端确认')
    return { ok: true, data: { requestId, state: 'rejected', serverConfirmed: true } }
  } catch (error) {
    return mapRelationshipError(error, '拒绝结果未知，请重试')
  }
}

export async function withdrawFriendRequest(requestId: string): Promise<RelationshipResult<true>> {
  const id = requestId.trim()
  if (!id) return relationshipFailure('invalid', '缺少好友申请')
  try {
    // Encoding keeps the id within one path segment: 'a/b' becomes 'a%2Fb'.
    const path = `${REQUESTS}/${encodeURIComponent(id)}`
    const { data } = await getConsumerApiClient().request(path, { method: 'DELETE' })
    const isWithdrawn = isObjectRecord(data) && data.requestId === id && data.state === 'withdrawn'
    return isWithdrawn ? { ok: true, data: true } : relationshipFailure('unknown', WITHDRAWAL_UNKNOWN)
  } catch (error) {
    // This code is a definite answer and no doubt about the outcome, so it gets its own kind
    // before the general mapping.
    return socialErrorCode(error) === 'friend_request_already_accepted'
      ? relationshipFailure('already-accepted', '对方已通过好友申请')
      : mapRelationshipError(error, WITHDRAWAL_UNKNOWN)
  }
}
