/*
 * Reads the two lists of friend requests from one route and turns them into the same page shape.
 * They differ in strictness: the incoming list checks fields by hand and skips a person it can't
 * read, while the outgoing one decodes with schemas and fails as a whole. Failures of the page
 * itself carry the same error code in both.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode, filled, positiveInteger, wholeNumber } from '@/lib/decode'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'

export interface FriendRequestItem {
  requestId: string
  userId: string
  name: string
  description: string
  avatarUrl: string | null
  action: 'accept' | 'message'
  /** Only of those that one has sent. */
  requestState?: 'pending' | 'accepted' | 'rejected'
  updatedAt?: string | null
}

export interface FriendRequestPage {
  items: FriendRequestItem[]
  page: number
  total: number
  hasMore: boolean
}

interface ListOrder {
  query?: string
  page: number
  pageSize?: number
}

const BAD_PAGE = 'friend_request_page_invalid'
const BAD_ITEM = 'outgoing_friend_request_invalid'

async function read(state: string, direction: string, { query = '', page, pageSize = 20 }: ListOrder) {
  const path = withQuery('/api/v1/friend-requests', { state, direction, query: query.trim(), page, pageSize })
  const { data } = await getConsumerApiClient().request(path)
  return data
}

/**
 * Stands in for a missing bio. 'qr_scan' names the scan; a missing, empty or 'direct' source
 * counts as added by search; any other value gets the neutral text.
 */
function sourceOf(source: unknown): string {
  if (source === 'qr_scan') return '来源：扫一扫'
  return source && source !== 'direct' ? '好友申请' : '来源：添加朋友'
}

const isNonEmpty = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Throws when the page can't be read. A person who can't be read is left out. */
export async function listIncomingFriendRequests(order: ListOrder): Promise<FriendRequestPage> {
  const data = await read('pending', 'incoming', order)
  // Data that isn't an object becomes {}, so `page` is undefined and the next check throws.
  const { items, page, total, hasMore } = isObjectRecord(data) ? data : {}
  // Takes numbers only: '1' as text throws. Zero and negative integers pass here, unlike in a
  // schema that asks for a positive page.
  if (!Number.isSafeInteger(page) || !Number.isSafeInteger(total)) throw new Error(BAD_PAGE)
  return {
    items: Array.isArray(items) ? items.flatMap(readIncoming) : [],
    page: Number(page),
    total: Number(total),
    hasMore: hasMore === true,
  }
}

/**
 * Returns a list so that flatMap can drop the unreadable: 20 sent with one lacking a name give 19
 * items, while `total` stays as the server gave it.
 */
function readIncoming(sent: unknown): FriendRequestItem[] {
  const { requestId, userId, displayName: name, bio, source, avatarUrl } = isObjectRecord(sent) ? sent : {}
  if (!isNonEmpty(requestId) || !isNonEmpty(userId) || !isNonEmpty(name)) return []
  // A bio that trims to nothing falls through to the source text.
  const description = trimmedOr(bio) || sourceOf(source)
  return [{ requestId, userId, name, description, avatarUrl: httpUrlOrNull(avatarUrl), action: 'accept' }]
}

/**
 * Whatever fails inside, the error says BAD_ITEM. The optional fields can't fail: a bad link or
 * date becomes null and the request stays. `ids` is what remains after the named fields,
 * `requestId` and `userId`.
 */
const outgoingSchema = v.message(
  v.pipe(
    v.object({
      requestId: filled,
      userId: filled,
      displayName: filled,
      state: v.picklist(['pending', 'accepted', 'rejected']),
      bio: v.optional(v.unknown()),
      avatarUrl: v.optional(v.unknown()),
      updatedAt: v.optional(v.unknown()),
    }),
    v.transform(({ displayName: name, bio, avatarUrl, state: requestState, updatedAt, ...ids }): FriendRequestItem => ({
      ...ids,
      name,
      requestState,
      action: 'message',
      description: trimmedOr(bio),
      avatarUrl: httpUrlOrNull(avatarUrl),
      updatedAt: typeof updatedAt === 'string' && !Number.isNaN(Date.parse(updatedAt)) ? updatedAt : null,
    })),
  ),
  BAD_ITEM,
)
/**
 * Items stay unknown here and are decoded one by one afterwards, so that a broken request is
 * reported as BAD_ITEM and not as a bad page.
 */
const pageSchema = v.message(
  v.object({ page: positiveInteger, total: wholeNumber, hasMore: v.boolean(), items: v.array(v.unknown()) }),
  BAD_PAGE,
)

/** Throws when the page, or any request in it, can't be read. */
export async function listOutgoingFriendRequests(order: ListOrder): Promise<FriendRequestPage> {
  const { items, ...page } = decode(pageSchema, await read('all', 'outgoing', order))
  return { ...page, items: items.map((item) => decode(outgoingSchema, item)) }
}
