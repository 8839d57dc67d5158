import { getConsumerApiClient } from '@/api/consumer-auth'
import { hasConsumerSession } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { contentFailureOf } from '../../content/content-failure'
import { decodeFeedEnvelope, type FeedEnvelope } from '../../content/feed-envelope'
import type { FeedItem } from '../../content/feed-item'
import { justArrived } from '../../content/playback-descriptor'

export interface FeedRequestOptions {
  limit?: number
  cursor?: string | null
  feedType?: 'recommend' | 'following'
  contentKind?: string
  tag?: string
  query?: string
  sort?: string
}

export interface FeedFailure {
  ok: false
  kind: string
  status: number | null
  phase: 'request' | 'decode'
  message: string
}

export type FeedFetchResult = { ok: true; data: FeedEnvelope } | FeedFailure

/** The server's own words for a place in the feed that it doesn't know any more. */
const DEAD_CURSOR = 'invalid_cursor'

/** Reads a page of the public feed. Search uses it too. */
export async function fetchFeed(options: FeedRequestOptions): Promise<FeedFetchResult> {
  const { limit, cursor, feedType, contentKind, tag, query, sort } = options
  const isSignedIn = hasConsumerSession()
  if (feedType === 'following' && !isSignedIn) {
    return { ok: false, kind: 'missing_token', status: 401, phase: 'request', message: '请登录后查看关注' }
  }
  const path = withQuery('/api/v1/feed', {
    limit,
    cursor,
    feed_type: feedType,
    content_kind: contentKind,
    tag,
    query,
    sort,
  })
  let data: unknown
  try {
    const auth = isSignedIn ? 'session' : 'anonymous'
    data = (await getConsumerApiClient().request(path, { method: 'GET', auth })).data
  } catch (error) {
    return requestFailureOf(error)
  }
  try {
    const page = decodeFeedEnvelope(data)
    return { ok: true, data: { ...page, items: page.items.map(withArrivedPreview) } }
  } catch (error) {
    const { message } = contentFailureOf(error, 'decode', 'feed_decode_failed')
    return { ok: false, kind: 'decode', status: null, phase: 'decode', message }
  }
}

function withArrivedPreview(item: FeedItem): FeedItem {
  if (item.itemType === 'ad' || !item.previewPlayback) return item
  return { ...item, previewPlayback: justArrived(item.previewPlayback) }
}

export function requestFailureOf(error: unknown): FeedFailure {
  const { kind, status, message } = contentFailureOf(error, 'unknown_error', 'feed_request_failed')
  // The client knows it only as a wrong request, but here it means: start from the first page.
  const isDeadCursor = error instanceof Error && 'serverCode' in error && error.serverCode === DEAD_CURSOR
  return { ok: false, kind: isDeadCursor ? DEAD_CURSOR : kind, status, phase: 'request', message }
}

/** Something was sent, and nothing of it could be read. */
export function isFeedPageFilteredEmpty({ items, envelope }: FeedEnvelope): boolean {
  return items.length === 0 && envelope.sourceItemCount > 0
}
