import type { ConversationPage } from './inbox-pages'
import type { ConversationSummary, NotificationItem } from './inbox-records'
import type { InboxResult } from './inbox-result'

/** What the server lists for one account. */
export interface InboxHubSnapshot {
  /** Of the refresh that wrote it last. */
  generation: number
  conversations: readonly ConversationSummary[]
  strangerConversations: readonly ConversationSummary[]
  /** When the server was asked for them, by the clock that only grows. */
  conversationsAskedAtMs: number
  notifications: readonly NotificationItem[]
  /** Why the last read of each list failed; '' when it didn't. */
  conversationError: string
  notificationError: string
  /** One of the lists has been read at least once. */
  loaded: boolean
}

export const EMPTY_HUB: InboxHubSnapshot = {
  generation: 0,
  conversations: [],
  strangerConversations: [],
  conversationsAskedAtMs: -Infinity,
  notifications: [],
  conversationError: '',
  notificationError: '',
  loaded: false,
}

export interface InboxHubUpdate {
  generation: number
  askedAtMs?: number
  conversations?: InboxResult<ConversationPage>
  notifications?: InboxResult<{ items: readonly NotificationItem[] }>
}

/** Lists come one by one, and a failed read leaves its list as it was. What an older refresh brings is ignored. */
export function mergeInboxHub(hub: InboxHubSnapshot, update: InboxHubUpdate): InboxHubSnapshot {
  const { generation, askedAtMs = -Infinity, conversations, notifications } = update
  if (generation < hub.generation) return hub
  return {
    ...hub,
    generation,
    ...(conversations?.ok && {
      conversations: conversations.data.items,
      strangerConversations: conversations.data.strangerItems,
      conversationsAskedAtMs: askedAtMs,
    }),
    ...(conversations && { conversationError: conversations.ok ? '' : conversations.message }),
    ...(notifications?.ok && { notifications: notifications.data.items }),
    ...(notifications && { notificationError: notifications.ok ? '' : notifications.message }),
    loaded: hub.loaded || conversations?.ok === true || notifications?.ok === true,
  }
}

export function inboxHubPhase(hub: InboxHubSnapshot, isLoading: boolean): 'ready' | 'loading' | 'error' | 'empty' {
  const { conversations, strangerConversations, notifications, conversationError, notificationError, loaded } = hub
  if (conversations.length + strangerConversations.length + notifications.length > 0) return 'ready'
  const hasFailed = Boolean(conversationError || notificationError)
  if (isLoading || (!loaded && !hasFailed)) return 'loading'
  return hasFailed ? 'error' : 'empty'
}

/** How much nobody has read yet. A notification that doesn't say counts as read. */
export function inboxUnreadTotal(hub: InboxHubSnapshot): number {
  const unread = new Map<string, number>()
  for (const { conversationId, unreadCount } of [...hub.conversations, ...hub.strangerConversations]) {
    unread.set(conversationId, unreadCount)
  }
  const messages = [...unread.values()].reduce((sum, count) => sum + count, 0)
  return messages + hub.notifications.filter(({ readAt }) => readAt === null).length
}
