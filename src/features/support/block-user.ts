/*
 * Blocks a person on the server and then tells the app's lists about it. Authors of releases and
 * comments are named by what they wrote, people from private talks and profiles by their user id.
 * The path is built first, so a target without its ids fails before a client is loaded. Listeners
 * hear of the block only after the reply has passed its checks, and the refresh comes last.
 */
import * as v from 'valibot'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decode } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { tellPersonBlocked } from './blocked-people'
import { safetyConnections } from './safety-connections'

export interface BlockTarget {
  source: 'release' | 'comment' | 'private' | 'profile'
  /** For a comment: the release's id, "/" and the comment's. */
  targetId: string
  capabilityToken?: string
  userId: string
}

/**
 * `blocked: false` doesn't decode, so a refusal in the reply fails like a malformed one. The id
 * may be left out or null.
 */
const blockedSchema = v.object({ blocked: v.literal(true), userId: v.nullish(v.string()) })

/** Fails unless the server confirms it. */
export async function blockUser(target: BlockTarget, loadClient = loadConsumerApiClient): Promise<void> {
  const isAuthor = target.source === 'release' || target.source === 'comment'
  const path = isAuthor ? authorPath(target) : userPath(target)
  const client = await loadClient()
  const reply = decode(blockedSchema, (await client.request(path, { method: 'PUT' })).data)
  // Here the id was known beforehand, so a reply with another id or none is no confirmation. For
  // an author the reply may leave the name out.
  if (!isAuthor && reply.userId !== target.userId) throw new Error('block_not_confirmed')
  const commentId = target.source === 'comment' ? target.targetId.split('/')[1] : undefined
  const conversationId = target.source === 'private' ? target.targetId : undefined
  // The id may end up empty for an unnamed author. `isWrittenBy` then goes by the comment's id
  // alone.
  tellPersonBlocked({ userId: reply.userId || target.userId, commentId, conversationId })
  await safetyConnections.refreshAfterBlock?.()
}

function authorPath({ source, targetId, capabilityToken }: BlockTarget): string {
  // "r1/c1" gives r1 and c1. A comment target of just "r1" has no second part and fails below,
  // while a release's id is taken whole.
  const [releaseId, commentId] = source === 'comment' ? targetId.split('/') : [targetId]
  if (!releaseId || (source === 'comment' && !commentId)) throw new Error('block_target_missing')
  const path = `/api/v1/comments/block-author/${encodeURIComponent(releaseId)}`
  return withQuery(path, { comment_id: commentId, t: capabilityToken })
}

function userPath({ userId }: BlockTarget): string {
  if (!userId) throw new Error('block_target_missing')
  return `/api/v1/privacy/blacklist/${encodeURIComponent(userId)}`
}
