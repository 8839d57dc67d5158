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
  action: 'follow-back' | 'message'
}

export interface RelationshipPage {
  items: RelationshipItem[]
  page: number
  total: number
  hasMore: boolean
}

const DESCRIPTIONS = new Map<unknown, string>([
  ['friends', '好友'],
  ['mutual', '互相关注'],
  ['following', '已关注'],
])

function decodeItem(sent: unknown): RelationshipItem[] {
  if (!isObjectRecord(sent)) return []
  const { userId, displayName, bio, relationshipState, avatarUrl, canFollowBack } = sent
  if (typeof userId !== 'string' || typeof displayName !== 'string') return []
  const own = typeof bio === 'string' ? bio.trim() : ''
  return [
    {
      userId,
      name: displayName.trim() || '未命名用户',
      avatarUrl: httpUrlOrNull(avatarUrl),
      description: own || (DESCRIPTIONS.get(relationshipState) ?? '关注了你'),
      action: canFollowBack === true ? 'follow-back' : 'message',
    },
  ]
}

/** Throws when the page can't be read; whoever asks has the words for it. */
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
  if (!isWhole(page) || !isWhole(total)) throw new Error('relationship_page_invalid')
  return { items: Array.isArray(items) ? items.flatMap(decodeItem) : [], page, total, hasMore: hasMore === true }
}

const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)
