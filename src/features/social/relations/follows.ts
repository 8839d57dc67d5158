/*
 * Follows and unfollows people and turns the server's answers into results instead of throws.
 * After a request, whatever came of it, the lists that depend on whom one follows are told to
 * renew. `followAndMakeSure` goes further for a lost answer: it reads the profile again and trusts
 * what that says.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { isObjectRecord } from '@/lib/object-record'
import { decodeFollowAck, type FollowAck } from './relationship-acks'
import type { RelationResult } from './relation-action'
import { mapRelationshipError, relationshipFailure, type RelationshipResult } from './relationship-failure'

const UNFOLLOW_UNKNOWN = '取关结果待确认'

/** After any outcome: the me tab counts whom one follows, and the feed shows their works. */
function renewFollowed(): void {
  // Neither step is awaited by the callers, and a failed import is swallowed, so renewing can't
  // change the result of the follow.
  notifyWorkListsChanged('profile')
  // Comes late: a guest who looks at a shared profile has no feed.
  import('@/features/consume/home/feed/feed-invalidation')
    .then(({ invalidateFollowFeed }) => invalidateFollowFeed())
    .catch(() => undefined)
}

export async function followUser(targetUserId: string): Promise<RelationshipResult<FollowAck>> {
  const id = targetUserId.trim()
  // Returns before the `try`, so a blank id such as '  ' sends no request and renews nothing.
  if (!id) return relationshipFailure('invalid', '缺少用户标识')
  try {
    const order = { method: 'POST', body: JSON.stringify({ targetUserId: id }) } as const
    const { data } = await getConsumerApiClient().request('/api/v1/relationships/follow', order)
    return decodeFollowAck(data)
  } catch (error) {
    return mapRelationshipError(error, '关注结果未知，请重试')
  } finally {
    // Also after an error, because the server may have followed although its answer was lost.
    renewFollowed()
  }
}

/** Follows somebody, and finds out whether the server has done it when the answer was lost. */
export async function followAndMakeSure(userId: string): Promise<RelationResult> {
  const result = await followUser(userId)
  // Has to come before the profile is fetched below, which could otherwise answer from what was
  // cached before the follow.
  invalidateProfileCache(userId)
  // Only an unknown outcome is worth another read; a clear refusal is returned as it is.
  if (result.ok || result.kind !== 'unknown') return result
  const profile = await fetchPublicProfile(userId)
  // If the profile can't be read either, this is false and the unknown result stands.
  const isFollowing = profile.ok && profile.data.viewerRelationship?.following === true
  return isFollowing ? { ok: true, data: { state: 'following', serverConfirmed: true } } : result
}

export async function unfollowUser(userId: string): Promise<RelationshipResult<true>> {
  const id = userId.trim()
  if (!id) return relationshipFailure('invalid', '缺少用户标识')
  try {
    // Encoded so that an id with a slash or question mark stays one segment of the path.
    const path = `/api/v1/relationships/follow/${encodeURIComponent(id)}`
    const { data } = await getConsumerApiClient().request(path, { method: 'DELETE' })
    const { targetUserId, following } = isObjectRecord(data) ? data : {}
    // Both must fit: an answer for another id, or one without `following: false`, counts as
    // unknown even though the request succeeded.
    const isUnfollowed = targetUserId === id && following === false
    return isUnfollowed ? { ok: true, data: true } : relationshipFailure('unknown', UNFOLLOW_UNKNOWN)
  } catch (error) {
    return mapRelationshipError(error, UNFOLLOW_UNKNOWN)
  } finally {
    renewFollowed()
  }
}
