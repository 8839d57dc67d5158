/*
 * Searches public profiles by text or by tag and hands back one checked page. searchProfiles
 * checks the query before any request, then passes the reply to decodeProfileSearchPage, which
 * checks the envelope first and the items after it. The decoders throw on the first broken rule.
 * searchProfiles catches that as it catches a failed request, so its caller gets a whole page or a
 * failure, but no page with gaps.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isZonedInstant } from '@/lib/date-time'
import { isHttpUrl } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { isFilled } from '@/lib/text-values'
import { contentFailure, contentFailureOf, type ContentResult } from './content-failure'
import { isMissing } from './field-checks'
import { isPublicUserId } from './public-user-id'

export interface ProfileSearchItem {
  userId: string
  publicUserId: string
  displayName: string
  bio: string
  tags: string[]
  avatarUrl: string | null
}

export interface ProfileSearchPage {
  items: ProfileSearchItem[]
  nextCursor: string | null
  asOf: string
}

/**
 * Stands for a reply of the wrong shape. The message tells where, such as "items[1].publicUserId
 * must be a nine-digit Tavlo号".
 */
export class PublicProfileSearchDecodeError extends Error {
  override readonly name = 'PublicProfileSearchDecodeError'
}

export function decodeProfileSearchPage(value: unknown): ProfileSearchPage {
  const fail = (message: string): Error => new PublicProfileSearchDecodeError(`profile search ${message}`)
  if (!isObjectRecord(value)) throw fail('envelope must be an object')
  const { items, nextCursor, asOf } = value
  if (!Array.isArray(items)) throw fail('items must be an array')
  // A missing field is refused as well as a wrong type, and so is '', because searchProfiles would
  // turn it down as the cursor of the next page.
  if (nextCursor !== null && (typeof nextCursor !== 'string' || !nextCursor)) {
    throw fail('nextCursor must be a string or null')
  }
  if (!isZonedInstant(asOf)) throw fail('asOf must include a timezone')
  // map also passes the index, which decodeItem needs for its messages.
  return { items: items.map(decodeItem), nextCursor, asOf }
}

function decodeItem(value: unknown, index: number): ProfileSearchItem {
  // The message brings its own dot or space, so that it can name a field (".tags must be") or the
  // item itself (" must be an object").
  const fail = (message: string): Error => new PublicProfileSearchDecodeError(`items[${index}]${message}`)
  if (!isObjectRecord(value)) throw fail(' must be an object')
  const { userId, publicUserId, displayName, bio, tags, avatarUrl } = value
  if (!isFilled(userId)) throw fail('.userId must be a valid string')
  // An empty id and a malformed one get different messages: '1' passes this check and fails the
  // next.
  if (!isFilled(publicUserId)) throw fail('.publicUserId must be a valid string')
  if (!isPublicUserId(publicUserId)) throw fail('.publicUserId must be a nine-digit Tavlo号')
  if (!isFilled(displayName)) throw fail('.displayName must be a valid string')
  if (typeof bio !== 'string') throw fail('.bio must be a valid string')
  // An empty array passes, since every holds for it. What is refused is an empty tag inside, as in
  // [''].
  if (!Array.isArray(tags) || !tags.every(isFilled)) throw fail('.tags must be a non-empty string array')
  if (avatarUrl !== null && !isHttpUrl(avatarUrl)) throw fail('.avatarUrl must be an HTTP(S) URL or null')
  // Only the fields named here are passed on, and the tags are copied, so the page shares no array
  // with the raw reply.
  return { userId, publicUserId, displayName, bio, tags: [...tags], avatarUrl }
}

/**
 * Exactly one of query and tag must hold text after trimming. The type cannot say so, so
 * searchProfiles checks it.
 */
export interface ProfileSearchQuery {
  query?: string
  tag?: string
  cursor?: string | null
  limit?: number
}

export async function searchProfiles(search: ProfileSearchQuery): Promise<ContentResult<ProfileSearchPage>> {
  const { cursor, limit } = search
  const query = search.query?.trim()
  const tag = search.tag?.trim()
  // undefined and a trimmed '' both count as absent: ' ' with a tag is a search by tag, while two
  // filled values or two empty ones fail.
  if (Boolean(query) === Boolean(tag)) return contentFailure('invalid', '必须且只能提供查询词或标签')
  // No cursor is fine, but '' is told as a mistake instead of being taken for a search without
  // one.
  if (!isMissing(cursor) && !cursor) return contentFailure('invalid', '游标无效')
  // 1 and 100 are still allowed. isInteger also keeps out 2.5 and NaN.
  if (limit !== undefined && !(Number.isInteger(limit) && limit >= 1 && limit <= 100)) {
    return contentFailure('invalid', '分页数量必须是 1 到 100 的整数')
  }
  try {
    const path = withQuery('/api/v1/profiles/search', { q: query, tag, cursor, limit })
    const { data } = await getConsumerApiClient().request(path, { method: 'GET' })
    // Decoded inside the try, so that a wrong shape comes back as a failed result and not as a
    // rejected promise.
    return { ok: true, data: decodeProfileSearchPage(data) }
  } catch (error) {
    return contentFailureOf(error, 'decode', 'profile_search_decode_failed')
  }
}
