import { shallowRef } from 'vue'
import type { InboxHubSnapshot } from './inbox-hub'
import type { ConversationSummary, NotificationItem } from './inbox-records'
import { conversationReadBus, inboxAccountKey, notificationReadBus } from './read-confirmations'

/**
 * What the signed-in person has read on this phone. Every list is drawn through it: numbers fall at once, and no answer
 * that was under way raises them again. Marks only rise.
 */
export function createKnownReads(readAccountKey: () => string = inboxAccountKey) {
  let accountKey = ''
  const seen = new Map<string, number>()
  const confirmed = new Map<string, number>()
  const notifications = new Map<string, string>()
  /** Notifications of which the server may not have heard yet that they were read. */
  const untold = new Set<string>()
  /** Grows with each change, so that lists drawn through it are drawn anew. */
  const revision = shallowRef(0)

  /** Another person, or another session of the same one, begins with nothing. */
  function ofCurrentAccount(): boolean {
    const key = readAccountKey()
    if (key !== accountKey) {
      accountKey = key
      for (const marks of [seen, confirmed, notifications, untold]) marks.clear()
      revision.value += 1
    }
    return key !== ''
  }

  function raise(marks: Map<string, number>, conversationId: string, throughSequence: number): boolean {
    if (!ofCurrentAccount() || throughSequence <= (marks.get(conversationId) ?? 0)) return false
    marks.set(conversationId, throughSequence)
    revision.value += 1
    return true
  }

  function readAtOnce(notificationId: string, readAt: string): boolean {
    if (!ofCurrentAccount() || notifications.has(notificationId)) return false
    notifications.set(notificationId, readAt)
    revision.value += 1
    return true
  }

  const markOf = (id: string): number => Math.max(seen.get(id) ?? 0, confirmed.get(id) ?? 0)

  function readConversation(conversation: ConversationSummary): ConversationSummary {
    const { conversationId, lastSequence, readThroughSequence, unreadCount } = conversation
    const mark = Math.min(markOf(conversationId), lastSequence)
    if (mark <= readThroughSequence) return conversation
    return { ...conversation, readThroughSequence: mark, unreadCount: Math.min(unreadCount, lastSequence - mark) }
  }

  function readNotification<Told extends Pick<NotificationItem, 'notificationId' | 'readAt'>>(
    notification: Told,
  ): Told {
    const readAt = notification.readAt === null ? notifications.get(notification.notificationId) : undefined
    return readAt ? { ...notification, readAt } : notification
  }

  return {
    revision,
    /** It stood on a screen that was shown. */
    see: (conversationId: string, throughSequence: number) => raise(seen, conversationId, throughSequence),
    /** The server says so. */
    confirm: (conversationId: string, throughSequence: number) => raise(confirmed, conversationId, throughSequence),
    /** The same two for notifications. */
    seeNotification(notificationId: string, readAt = new Date().toISOString()): void {
      if (readAtOnce(notificationId, readAt)) untold.add(notificationId)
    },
    confirmNotification(notificationId: string, readAt: string): void {
      readAtOnce(notificationId, readAt)
      untold.delete(notificationId)
    },
    unconfirmedNotifications: (): string[] => (ofCurrentAccount() ? [...untold] : []),
    /** What was seen but never confirmed, to be told again. */
    unconfirmed(): { conversationId: string; throughSequence: number }[] {
      if (!ofCurrentAccount()) return []
      return [...seen]
        .filter(([id, mark]) => mark > (confirmed.get(id) ?? 0))
        .map(([conversationId, throughSequence]) => ({ conversationId, throughSequence }))
    },
    readNotification: <Told extends Pick<NotificationItem, 'notificationId' | 'readAt'>>(notification: Told): Told =>
      ofCurrentAccount() ? readNotification(notification) : notification,
    apply(hub: InboxHubSnapshot): InboxHubSnapshot {
      if (!ofCurrentAccount()) return hub
      return {
        ...hub,
        conversations: hub.conversations.map(readConversation),
        strangerConversations: hub.strangerConversations.map(readConversation),
        notifications: hub.notifications.map((notification) => readNotification(notification)),
      }
    },
  }
}

export const knownReads = createKnownReads()

conversationReadBus.subscribe((_key, { conversationId, throughSequence }) => {
  if (conversationId !== undefined && throughSequence !== undefined) knownReads.confirm(conversationId, throughSequence)
})
notificationReadBus.subscribe((_key, { notificationId, readAt }) => {
  if (notificationId !== undefined && readAt !== undefined) knownReads.confirmNotification(notificationId, readAt)
})
