import { recentDayName } from '@/lib/date-time'
import type { NotificationItem } from '../inbox/inbox-records'
import { formatHubTime, notificationText } from '../inbox/inbox-texts'
import { NOTIFICATION_KIND_LABELS } from '../inbox/notification-kinds'

export interface NotificationInboxRow {
  id: string
  title: string
  detail: string
  /** What a tap opens. */
  target: string
  kind: NotificationItem['kind']
  category: string
  time: string
  /** "今天", "昨天", "更早", or nothing for a notification without a date. */
  group: string
  unread: boolean
}

function dayLabel(instant: string | null | undefined, now: number): string {
  const date = new Date(instant ?? '')
  if (Number.isNaN(date.getTime())) return ''
  return recentDayName(date, new Date(now)) ?? '更早'
}

export function toNotificationInboxRow(notification: NotificationItem, now: number): NotificationInboxRow {
  const { notificationId: id, kind, createdAt, readAt } = notification
  return {
    id,
    target: `notification:${id}`,
    ...notificationText(notification),
    kind,
    category: NOTIFICATION_KIND_LABELS[kind],
    time: formatHubTime(createdAt, now),
    group: dayLabel(createdAt, now),
    unread: readAt === null,
  }
}

/** Rows that follow each other with one label stand in one card. The order is the server's, not that of the dates. */
export function groupNotificationRows(
  rows: readonly NotificationInboxRow[],
): { id: string; label: string; rows: NotificationInboxRow[] }[] {
  const groups: { id: string; label: string; rows: NotificationInboxRow[] }[] = []
  for (const row of rows) {
    const last = groups.at(-1)
    if (last?.label === row.group) last.rows.push(row)
    else groups.push({ id: row.id, label: row.group, rows: [row] })
  }
  return groups
}
