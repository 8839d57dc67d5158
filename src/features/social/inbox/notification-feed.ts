import { fetchNotifications } from './inbox-api'
import type { NotificationPage } from './inbox-pages'
import type { NotificationItem } from './inbox-records'
import { inboxFailure, type InboxResult } from './inbox-result'

/** Notifications of several pages, oldest first. */
export interface NotificationFeed {
  items: readonly NotificationItem[]
  /** The last one taken in. */
  cursor: number
  nextCursor: number | null
}

export const emptyNotificationFeed = (cursor = 0): NotificationFeed => ({ items: [], cursor, nextCursor: cursor })

export type NotificationMerge =
  | { ok: true; data: NotificationFeed }
  | { ok: false; reason: 'notification_mutated' | 'cursor_regression'; message: string }

/** A notification never changes. New ones come after those that are known, so pages are only appended. */
export function mergeNotificationPage(feed: NotificationFeed, page: NotificationPage): NotificationMerge {
  const known = new Map<string, NotificationItem>()
  const repeats = page.items.some(({ cursor }) => cursor <= feed.cursor)
  if (repeats) for (const item of feed.items) known.set(item.notificationId, item)
  const added: NotificationItem[] = []
  let { cursor } = feed
  for (const item of page.items) {
    const stored = known.get(item.notificationId)
    if (stored && JSON.stringify(stored) !== JSON.stringify(item)) {
      return { ok: false, reason: 'notification_mutated', message: '重复通知内容发生变化' }
    }
    if (stored) continue
    if (item.cursor <= cursor) return { ok: false, reason: 'cursor_regression', message: '通知游标发生倒退' }
    known.set(item.notificationId, item)
    added.push(item)
    cursor = item.cursor
  }
  const items = added.length > 0 ? [...feed.items, ...added] : feed.items
  return { ok: true, data: { items, cursor, nextCursor: page.nextCursor } }
}

const MOST_PAGES = 100
type ReadPage = (question: { afterCursor: number; limit: number }) => Promise<InboxResult<NotificationPage>>

/** Every notification of the account. `cameIn` hears of each page. */
export async function fetchAllNotifications(
  readPage: ReadPage = fetchNotifications,
  maxPages = MOST_PAGES,
): Promise<InboxResult<NotificationFeed>> {
  const pages = Number.isFinite(maxPages) ? Math.min(MOST_PAGES, Math.max(0, Math.floor(maxPages))) : MOST_PAGES
  let feed = emptyNotificationFeed()
  for (let page = 0; page < pages; page += 1) {
    const afterCursor = feed.nextCursor ?? 0
    const result = await readPage({ afterCursor, limit: 100 }).catch(() =>
      inboxFailure('unknown', '通知加载失败，请重试', true),
    )
    if (!result.ok) return result
    const merged = mergeNotificationPage(feed, result.data)
    if (!merged.ok) return inboxFailure('unknown', merged.message, true)
    feed = merged.data
    if (feed.nextCursor === null) return { ok: true, data: feed }
    if (feed.nextCursor <= afterCursor) return inboxFailure('unknown', '通知游标没有前进，请重试', true)
  }
  return inboxFailure('unknown', '通知数量超过单次安全补拉上限，请重试', true)
}
