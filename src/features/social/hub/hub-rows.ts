/*
 * Builds the rows of the messages tab from lists that were already read. Notifications are split
 * by kind into two summary rows, which stand first and last even when they are empty, and all
 * conversations come between them as rows of people. Nothing is fetched or changed here, and the
 * caller hands in the time, so the same input gives the same rows.
 */
import type { ConversationSummary, NotificationItem } from '../inbox/inbox-records'
import { conversationPreview, formatHubTime, notificationText } from '../inbox/inbox-texts'
import type { HubRow } from './hub-frame'
import type { FriendEntry } from './hub-record'

interface HubLists {
  conversations: readonly ConversationSummary[]
  strangers: readonly ConversationSummary[]
  notifications: readonly NotificationItem[]
  /** False until they have been read: nobody is told then that there are none. */
  areNotificationsKnown?: boolean
  friends: readonly FriendEntry[]
  now: number
}

/** What others did, then who wrote last, then everything else. */
export function buildMessagesHubRows(lists: HubLists): HubRow[] {
  const { conversations, strangers, notifications, areNotificationsKnown = true, friends, now } = lists
  const nothing = areNotificationsKnown ? '暂无消息' : ''
  const isInteraction = ({ kind }: NotificationItem): boolean => kind === 'interaction'
  // Strangers are mixed in with the others by time. A date that is absent or can't be read counts
  // as 0 and goes to the end, where equal times keep their order.
  const people = [...conversations, ...strangers]
    .map((conversation) => ({ conversation, atMs: Date.parse(conversation.lastMessageAt ?? '') || 0 }))
    .sort((one, other) => other.atMs - one.atMs)
  return [
    {
      ...summaryOf(notifications.filter(isInteraction), nothing, now),
      id: 'notification-interaction',
      title: '互动消息',
      target: 'message-reactions',
      icon: '/static/messages-ui/interaction.svg',
      tone: 'red',
    },
    ...people.map(({ conversation }) => personRow(conversation, friends, now)),
    {
      ...summaryOf(
        notifications.filter((notification) => !isInteraction(notification)),
        nothing,
        now,
      ),
      id: 'notification-system',
      title: '系统消息',
      target: 'message-audit-list?scope=system-inbox',
      icon: '/static/messages-ui/system.svg',
      tone: 'blue',
    },
  ]
}

function summaryOf(notifications: readonly NotificationItem[], nothing: string, now: number) {
  const [first, ...others] = notifications
  // The greatest cursor wins, wherever it stands: of 3, 9 and 5 it is 9. An empty list leaves
  // latest undefined, which gives the text for nothing.
  const latest = others.reduce((newest, other) => (newest && other.cursor > newest.cursor ? other : newest), first)
  // Just a readAt of null counts as unread; a notification without the field doesn't.
  return {
    preview: latest ? notificationText(latest).title : nothing,
    time: formatHubTime(latest?.createdAt, now),
    badge: notifications.filter(({ readAt }) => readAt === null).length,
    badgeMeaning: 'unread' as const,
  }
}

/**
 * Takes name and picture from the peer, then from a friend among the participants, and falls back
 * to a general title without a picture.
 */
function personRow(conversation: ConversationSummary, friends: readonly FriendEntry[], now: number): HubRow {
  const { conversationId, participantIds, peer, lastMessageAt, unreadCount } = conversation
  // A server that says nothing of the other person leaves it to the friends; one that says "nobody" doesn't.
  const friend = peer === undefined ? friends.find(({ userId }) => participantIds.includes(userId)) : undefined
  return {
    id: conversationId,
    title: peer?.displayName ?? friend?.name ?? '用户',
    avatarUrl: peer?.avatarUrl ?? friend?.avatarUrl ?? null,
    preview: conversationPreview(conversation),
    time: formatHubTime(lastMessageAt, now),
    target: `chat-thread?conversationId=${encodeURIComponent(conversationId)}`,
    badge: unreadCount,
    tone: 'red',
    badgeMeaning: 'unread',
  }
}
