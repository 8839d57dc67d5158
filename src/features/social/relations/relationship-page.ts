/*
 * Reads pages of people related to somebody and turns the untyped answers into typed items. There
 * are two readers: the one for one's own people leaves out a person it can't read, while the one
 * for somebody else's people rejects the whole page for it. Both trim the search text, ask through
 * the consumer API client and throw an `Error` with a code as its message when the page's numbers
 * don't hold.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'

export type RelationshipTab = 'mutual' | 'following' | 'fans' | 'friends'

export interface RelationshipItem {
  userId: string
  name: string
  description: string
  avatarUrl: string | null
  action: 'follow-back' | 'message' | 'none'
  /** Something is being done with this person. */
  pending?: boolean
}

export interface RelationshipPage {
  items: RelationshipItem[]
  page: number
  total: number
  hasMore: boolean
}

export interface ViewedRelationshipPage extends RelationshipPage {
  ownerName: string
}

/**
 * Stands in for an empty bio. The key is `unknown` so that the raw state can be looked up
 * unchecked; a state that isn't here gets '关注了你'.
 */
const DESCRIPTIONS = new Map<unknown, string>([
  ['friends', '好友'],
  ['mutual', '互相关注'],
  ['following', '已关注'],
])

const nameOf = (displayName: string): string => displayName.trim() || '未命名用户'

/**
 * Gives a list of one or none, so that `flatMap` drops what can't be read. Of three people sent,
 * one without a `userId`, two remain, while `total` stays as the server counted it.
 */
function decodeItem(sent: unknown): RelationshipItem[] {
  if (!isObjectRecord(sent)) return []
  const { userId, displayName, bio, relationshipState, avatarUrl, canFollowBack } = sent
  if (typeof userId !== 'string' || typeof displayName !== 'string') return []
  const own = typeof bio === 'string' ? bio.trim() : ''
  return [
    {
      userId,
      name: nameOf(displayName),
      avatarUrl: httpUrlOrNull(avatarUrl),
      description: own || (DESCRIPTIONS.get(relationshipState) ?? '关注了你'),
      action: canFollowBack === true ? 'follow-back' : 'message',
    },
  ]
}

/** Throws when the page can't be read; the caller has the words for it. */
export async function listRelationships(order: {
  tab: RelationshipTab
  query?: string
  sort?: string
  page: number
  pageSize?: number
}): Promise<RelationshipPage> {
  const { tab, query = '', sort = 'recent', page: wanted, pageSize = 20 } = order
  const path = withQuery('/api/v1/relationships', { tab, query: query.trim(), sort, page: wanted, pageSize })
  const { data } = await getConsumerApiClient().request(path)
  const { items, page, total, hasMore } = isObjectRecord(data) ? data : {}
  // Zero passes, but '3' or 1.5 throws. The other two fields are forgiven: `items` that are no
  // array become an empty list, and a `hasMore` other than `true` means no more.
  if (!isWhole(page) || !isWhole(total)) throw new Error('relationship_page_invalid')
  return { items: Array.isArray(items) ? items.flatMap(decodeItem) : [], page, total, hasMore: hasMore === true }
}

/** The people whom somebody else follows, or who follow them. Throws when the page or one of them can't be read. */
export async function listViewedRelationships(order: {
  ownerId: string
  tab: 'following' | 'fans'
  query?: string
  page: number
}): Promise<ViewedRelationshipPage> {
  const { ownerId, tab, query = '', page: wanted } = order
  const owned = `/api/v1/profiles/${encodeURIComponent(ownerId)}/relationships`
  const { data } = await getConsumerApiClient().request(withQuery(owned, { tab, query: query.trim(), page: wanted }))
  const { owner, items, page, total, hasMore } = isObjectRecord(data) ? data : {}
  const { userId, displayName: ownerName } = isObjectRecord(owner) ? owner : {}
  // The answer must name the owner and the page that were asked for, so page 1 sent in reply to
  // page 2 is refused.
  const isTheirs = userId === ownerId && typeof ownerName === 'string' && page === wanted
  if (!isTheirs || !isWhole(total) || typeof hasMore !== 'boolean' || !Array.isArray(items)) {
    throw new Error('viewed_relationship_page_invalid')
  }
  return { ownerName, items: items.map(decodeViewed), page: wanted, total, hasMore }
}

/**
 * Stricter than `decodeItem`: an empty `userId` throws too. An empty bio stays empty, and no
 * action is offered.
 */
function decodeViewed(sent: unknown): RelationshipItem {
  const { userId, displayName, bio, avatarUrl } = isObjectRecord(sent) ? sent : {}
  if (typeof userId !== 'string' || !userId || typeof displayName !== 'string') {
    throw new Error('viewed_relationship_item_invalid')
  }
  const description = typeof bio === 'string' ? bio.trim() : ''
  return { userId, name: nameOf(displayName), description, avatarUrl: httpUrlOrNull(avatarUrl), action: 'none' }
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)
