/*
 * Reads one page of interactions for a tab and turns each outcome into an inbox result. Parameters
 * are checked first, then the reply has to pass `decodeInteractionPage` as a whole. A thrown error
 * is sorted by status and server code. For the feed alone, a missing route leads to `readFromAll`,
 * which filters, sorts and cuts the list of all notifications into a page of the same shape.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'
import type { NotificationItem } from '../inbox/inbox-records'
import { inboxFailure, type InboxResult } from '../inbox/inbox-result'
import { fetchAllNotifications } from '../inbox/notification-feed'
import {
  decodeInteractionPage,
  type InteractionItem,
  type InteractionPage,
  type InteractionTab,
} from './interaction-records'

const PATH = '/api/v1/notifications/interactions'
/**
 * Tested against a lower-cased code, and a part of the code is enough to match.
 */
const SESSION_CODES = /unauthorized|access_token|session_|forbidden/

interface InteractionQuery {
  tab: InteractionTab
  /** Null: the newest page. */
  beforeCursor?: number | null
  limit?: number
  signal?: AbortSignal
}

const isCountFromOne = (value: number): boolean => Number.isSafeInteger(value) && value >= 1

export async function fetchInteractionNotifications({
  tab,
  beforeCursor = null,
  limit = 20,
  signal,
}: InteractionQuery): Promise<InboxResult<InteractionPage>> {
  // Limits from 1 to 50 pass. Zero, fractions and numbers beyond the safe integers are refused
  // before any request is sent.
  if (!isCountFromOne(limit) || limit > 50 || (beforeCursor !== null && !isCountFromOne(beforeCursor))) {
    return inboxFailure('invalid', '消息读取参数不正确，请重新进入')
  }
  try {
    const { data } = await getConsumerApiClient().request(withQuery(PATH, { tab, beforeCursor, limit }), { signal })
    const page = decodeInteractionPage(data, tab, beforeCursor)
    return page ? { ok: true, data: page } : inboxFailure('invalid', '互动消息数据暂不可用，请重试', true)
  } catch (error) {
    const { status, serverCode, code } = failureFacts(error)
    const known = String(serverCode || code).toLowerCase()
    // This comes before the session check and holds for the feed only: `readFromAll` drops profile
    // links and sorts out no followers.
    if (tab === 'feed' && (status === 404 || known.includes('not_found'))) return readFromAll(beforeCursor, limit)
    if (status === 401 || status === 403 || SESSION_CODES.test(known)) {
      return inboxFailure('forbidden', '请重新登录后查看消息')
    }
    return { ...inboxFailure('unknown', '互动消息暂时无法加载，请稍后重试', true), status }
  }
}

const ACTIONS_BY_TITLE = new Map<unknown, InteractionItem['action']>([
  ['收到点赞', 'like'],
  ['收到收藏', 'favorite'],
  ['收到评论', 'comment'],
  ['收到献花', 'flower'],
])
/**
 * Compared with `payload.action`. A notification without an action isn't dropped by this list.
 */
const NOT_ABOUT_WORKS: readonly unknown[] = ['share', 'forward', 'earnings']

/** Servers that have no list of interactions still tell of them among all notifications. */
async function readFromAll(beforeCursor: number | null, limit: number): Promise<InboxResult<InteractionPage>> {
  const feed = await fetchAllNotifications()
  if (!feed.ok) return feed
  const rest = feed.data.items
    .filter(({ kind, deepLinkKind }) => kind === 'interaction' && deepLinkKind !== 'profile')
    .filter(({ payload, cursor }) => !NOT_ABOUT_WORKS.includes(payload.action) && cursor < (beforeCursor ?? Infinity))
    .sort((one, other) => other.cursor - one.cursor)
  // `rest` is newest first, so cursors 5, 4 and 1 with a limit of 2 give 5 and 4. As 3 is more
  // than 2, the next cursor is 4, and the next call keeps what lies below it. With exactly 2 left
  // it would be null.
  const items = rest.slice(0, limit).map(toInteraction)
  return { ok: true, data: { items, nextCursor: rest.length > limit ? (items.at(-1)?.cursor ?? null) : null } }
}

function toInteraction(notification: NotificationItem): InteractionItem {
  const { notificationId, cursor, createdAt = null, readAt, payload, deepLinkKind, resourceRef } = notification
  return {
    notificationId,
    cursor,
    createdAt,
    readAt,
    action: ACTIONS_BY_TITLE.get(payload.title) ?? 'unknown',
    title: trimmedOr(payload.title, '互动消息'),
    body: trimmedOr(payload.body, '收到一条互动提醒'),
    canOpenDetail: deepLinkKind !== 'none' && Boolean(resourceRef),
    actor: null,
    content: null,
    comment: null,
  }
}
