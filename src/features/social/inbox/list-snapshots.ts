/*
 * Stores the conversations and the notifications in two account caches and gives them back for the
 * time before the server has answered. Both go in as an object with items and are checked against
 * a schema on the way out; what doesn't fit becomes an empty list. The caches can be handed in,
 * which lets a caller replace the storage.
 */
import * as v from 'valibot'
import { createAccountSnapshotCache, type AccountSnapshotCache } from '@/features/account/account-snapshot-cache'
import { decodeOrNull } from '@/lib/decode'
import {
  PAGE_CACHE_DOMAIN_CONVERSATIONS,
  PAGE_CACHE_DOMAIN_NOTIFICATIONS,
  PAGE_CACHE_LONG_TTL_MS,
} from '@/platform/page-cache'
import {
  conversationSchema,
  notificationSchema,
  withoutLatestMessage,
  type ConversationSummary,
  type NotificationItem,
} from '../inbox/inbox-records'
import { newestNotifications } from './notification-feed'

const cacheOf = (domain: string): AccountSnapshotCache =>
  createAccountSnapshotCache({ domain, schemaVersion: 1, ttlMs: PAGE_CACHE_LONG_TTL_MS })

/**
 * Has to match the object that write stores. One item that its schema rejects makes the whole list
 * fail.
 */
const listOf = <Schema extends v.GenericSchema>(item: Schema) => v.object({ items: v.array(item) })
const conversationList = listOf(conversationSchema)
const notificationList = listOf(notificationSchema)

/** Both lists of the inbox as they were read last, each for itself. */
export function createInboxListSnapshots({
  conversations = cacheOf(PAGE_CACHE_DOMAIN_CONVERSATIONS),
  notifications = cacheOf(PAGE_CACHE_DOMAIN_NOTIFICATIONS),
}: { conversations?: AccountSnapshotCache; notifications?: AccountSnapshotCache } = {}) {
  // An empty list is not written: the answer is false and the stored one stays. To empty a cache,
  // call its drop.
  const write = async (cache: AccountSnapshotCache, items: readonly unknown[]): Promise<boolean> =>
    items.length > 0 && cache.write({ items })

  return {
    async read() {
      // Both caches are asked at once, and each result is decoded separately, so a list that
      // doesn't fit leaves the other usable.
      const [conversationsFound, notificationsFound] = await Promise.all([conversations.read(), notifications.read()])
      return {
        conversations: (decodeOrNull(conversationList, conversationsFound)?.items ?? []).map(withoutLatestMessage),
        notifications: decodeOrNull(notificationList, notificationsFound)?.items ?? [],
      }
    },
    // The latest message is removed before storing, and again on reading.
    writeConversations: (items: readonly ConversationSummary[]) =>
      write(conversations, items.map(withoutLatestMessage)),
    // Keeps the last 1000, which are the newest because the feed runs from oldest to newest.
    writeNotifications: (items: readonly NotificationItem[]) => write(notifications, newestNotifications(items)),
    dropConversations: () => conversations.drop(),
    dropNotifications: () => notifications.drop(),
  }
}
