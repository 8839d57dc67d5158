import { fetchNotifications } from './inbox-api'
import type { NotificationPage } from './inbox-pages'
import type { NotificationItem } from './inbox-records'
import { inboxFailure, type InboxResult } from './inbox-result'
import { inboxAccountKey } from './read-confirmations'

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
const NEWEST = 1000

/** Only so many are read anew each time, and kept for the next start. */
export const newestNotifications = (items: readonly NotificationItem[]): readonly NotificationItem[] =>
  items.slice(-NEWEST)

/** What has been read in one session of one person. */
interface KnownNotifications {
  accountKey: string
  feed: NotificationFeed
  /** The last reading, which may still be under way. */
  reading?: Promise<unknown>
}

let known: KnownNotifications | undefined

function readKnown(): KnownNotifications {
  const accountKey = inboxAccountKey()
  if (!accountKey || known?.accountKey !== accountKey) known = { accountKey, feed: emptyNotificationFeed() }
  return known
}

/** The next reading begins with the oldest: some that are known may be gone. */
export const forgetNotifications = (): void => void (known = undefined)

/** The newest may have been read on another phone, so they have to be told anew. */
function withoutNewest({ items }: NotificationFeed): NotificationFeed {
  const older = items.slice(0, -NEWEST)
  return { ...emptyNotificationFeed(older.at(-1)?.cursor), items: older }
}

type ReadPage = (question: { afterCursor: number; limit: number }) => Promise<InboxResult<NotificationPage>>

/** Every notification of the account. It goes on from what was read before, also where that has failed on its way. */
export async function fetchAllNotifications(
  readPage: ReadPage = fetchNotifications,
  maxPages?: number,
): Promise<InboxResult<NotificationFeed>> {
  const own = readKnown()
  return (own.reading = readOn(own, readPage, maxPages))
}

async function readOn(
  own: KnownNotifications,
  readPage: ReadPage,
  maxPages?: number,
): Promise<InboxResult<NotificationFeed>> {
  const pages = maxPages === undefined ? Infinity : Math.min(MOST_PAGES, Math.floor(maxPages))
  let earlier = own.reading
  let feed = withoutNewest(own.feed)
  for (let page = 0; page < pages; page += 1) {
    // Where there are many, one brings them for all who ask meanwhile.
    if (earlier && own.feed.items.length > NEWEST) {
      await earlier
      earlier = undefined
      const brought = withoutNewest(own.feed)
      if (brought.cursor > feed.cursor) feed = brought
    }
    const afterCursor = feed.nextCursor ?? 0
    const result = await readPage({ afterCursor, limit: 100 }).catch(() =>
      inboxFailure('unknown', '通知加载失败，请重试', true),
    )
    if (!result.ok) return result
    const merged = mergeNotificationPage(feed, result.data)
    if (!merged.ok) return inboxFailure('unknown', merged.message, true)
    feed = merged.data
    // One that fails soon has come less far than the one before.
    if (feed.nextCursor === null || feed.cursor > own.feed.cursor) own.feed = feed
    if (feed.nextCursor === null) return { ok: true, data: feed }
    if (feed.nextCursor <= afterCursor) return inboxFailure('unknown', '通知游标没有前进，请重试', true)
  }
  return inboxFailure('unknown', '通知数量超过单次安全补拉上限，请重试', true)
}
