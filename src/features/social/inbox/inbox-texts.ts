/*
 * Turns conversations and notifications into the short texts and rows of the inbox. A conversation
 * is told by its last message; a text is searched first for an invitation and then for a link to a
 * public page, and otherwise shown as it is. Notifications are narrowed to a scope, put in order
 * by cursor and mapped to rows one at a time. Values that are missing or can't be read give a
 * standing phrase or an empty string. Nothing is remembered between calls.
 */
import { SHARE_LINK_LABELS } from '@/features/share/share-link'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { clockTime, recentTimeLabel } from '@/lib/date-time'
import { withoutAdditions } from '@/lib/routes/deep-link'
import { PUBLIC_PATHS } from '@/lib/routes/public-pages'
import { publicShareOrigin } from '@/lib/share-url'
import { isNovelReadyNotification, type ConversationSummary, type NotificationItem } from './inbox-records'
import { ADDRESSES, invitationNameIn } from './invitation-links'
import { NOTIFICATION_KIND_GLYPHS, NOTIFICATION_KIND_LABELS, type NotificationKind } from './notification-kinds'

/** "09:05", "昨天 21:30" or "3月5日 08:00"; empty for a time that can't be read. */
export function formatHubTime(instant: string | null | undefined, now = Date.now()): string {
  // An empty string parses to NaN, so null and undefined end like an unreadable time.
  const timestamp = Date.parse(instant ?? '')
  return Number.isNaN(timestamp) ? '' : recentTimeLabel(timestamp, now)
}

const OPEN_IT = '打开会话查看消息'

/** A link is told by what it leads to. Nothing is asked for it, and only its content knows whether a work is a video. */
function textPreview(text: string): string {
  // This has to come first and returns the name alone: an invitation's link opens it to whoever
  // holds it, and the ways out below may give back the text with its link.
  const invitation = invitationNameIn(text)
  if (invitation) return `[${invitation}]`
  // The shared expression is global, so match gives whole addresses, of which the first counts, or
  // null when there is none.
  const [address = ''] = text.match(ADDRESSES) ?? []
  const path = parseAbsoluteUrl(withoutAdditions(address))?.path ?? ''
  // The origin is compared as well, so another site with the same path gets no label. Without an
  // address this is false too, and the text is returned unchanged.
  const kind = address.startsWith(publicShareOrigin) && PUBLIC_PATHS.get(path)?.card?.kind
  if (!kind) return text
  const label = kind === 'release' ? '视频' : SHARE_LINK_LABELS[kind]
  // A link that stands alone leaves a blank after the label, which the outer trim removes: "[视频] "
  // becomes "[视频]".
  return `[${label}] ${text.replace(address, ' ').trim()}`.trim()
}

/** What was said last. Stored lists don't know it. */
export function conversationPreview({ latestMessage, unreadCount }: ConversationSummary): string {
  if (!latestMessage) return unreadCount > 0 ? `未读 ${unreadCount} 条消息` : OPEN_IT
  // An empty text counts as nothing said and gets the standing phrase.
  if (latestMessage.kind === 'text') return textPreview(latestMessage.text) || OPEN_IT
  return latestMessage.kind === 'image' ? '[图片消息]' : '[一起看邀请]'
}

/** On one line, with "…" in place of what is too much. Null when nothing is left. */
export function truncateCodePoints(value: unknown, most: number): string | null {
  // Payloads may hold something other than text, such as the number 7, which is treated like an
  // empty string.
  const text = typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : ''
  // Splits by code points, not UTF-16 units, so a cut never leaves half of an emoji. With a limit
  // of 80, 80 characters stay whole, and 81 become 79 and "…".
  const characters = Array.from(text)
  return characters.length > most ? `${characters.slice(0, most - 1).join('')}…` : text || null
}

/**
 * Title and detail fall back separately, so a notification with a title but no usable body keeps
 * its title and gets the usual detail.
 */
export function notificationText(notification: NotificationItem): { title: string; detail: string } {
  const { kind, payload } = notification
  const label = NOTIFICATION_KIND_LABELS[kind]
  const usual = isNovelReadyNotification(notification) ? '故事文稿已生成，点击查看' : `有一条新的${label}`
  return {
    title: truncateCodePoints(payload.title, 80) ?? label,
    detail: truncateCodePoints(payload.body, 160) ?? usual,
  }
}

/** "system-inbox": everything but what other people did. */
export type NotificationScope = 'all' | 'system-inbox' | NotificationKind

export interface NotificationRow {
  id: string
  avatar: string
  title: string
  detail: string
  action: string
  target: string
  /** It leads somewhere. */
  hot: boolean
  cursor: number
  time: string
  /**
   * 1 or 0, as a row stands for a single notification.
   */
  unreadCount: number
}

/** "5/3 14:05" on this phone's clock. */
const rowTime = (date: Date): string => `${date.getMonth() + 1}/${date.getDate()} ${clockTime(date)}`

/** Newest first. */
export const notificationsOfScope = (
  notifications: readonly NotificationItem[],
  scope: NotificationScope,
): NotificationItem[] =>
  notifications
    .filter(({ kind }) => scope === 'all' || (scope === 'system-inbox' ? kind !== 'interaction' : kind === scope))
    .sort((one, other) => other.cursor - one.cursor)

/**
 * Filtering makes a new array before the sort, so the caller's list keeps its order.
 */
export const buildNotificationRows = (
  notifications: readonly NotificationItem[],
  scope: NotificationScope,
): NotificationRow[] => notificationsOfScope(notifications, scope).map(toRow)

/**
 * Only a readAt of null counts as unread; one that is undefined counts as read, as it does in the
 * total.
 */
function toRow(notification: NotificationItem): NotificationRow {
  const { notificationId: id, kind, cursor, createdAt, readAt, deepLinkKind } = notification
  // The time is formatted anew on each call, so it follows a change of the phone's zone. A missing
  // createdAt gives an invalid date and an empty label.
  const created = new Date(createdAt ?? '')
  return {
    id,
    cursor,
    ...notificationText(notification),
    avatar: NOTIFICATION_KIND_GLYPHS[kind],
    action: '查看',
    target: `notification:${id}`,
    hot: deepLinkKind !== 'none',
    time: Number.isNaN(created.getTime()) ? '' : rowTime(created),
    unreadCount: readAt === null ? 1 : 0,
  }
}
