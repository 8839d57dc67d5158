/*
 * Turns an unknown value, such as one read from storage, into a frozen record of the messages tab,
 * or into null. The schema checks friends and notifications itself, while both conversation lists
 * pass through it unchecked and go to the inbox's page decoder. A single broken part rejects the
 * whole record, so a caller gets no half of it.
 */
import * as v from 'valibot'
import { decodeOrNull, filledText } from '@/lib/decode'
import { decodeConversationPage } from '../inbox/inbox-pages'
import {
  notificationSchema,
  withoutLatestMessage,
  type ConversationSummary,
  type NotificationItem,
} from '../inbox/inbox-records'

export const MESSAGES_HUB_FRIEND_ACTIONS = [
  'message',
  'follow-back',
  'watch-together',
  'add-friend',
  'accept',
  'reject',
] as const

const friendSchema = v.object({
  userId: filledText('userId'),
  name: filledText('name'),
  description: v.string(),
  action: v.picklist(MESSAGES_HUB_FRIEND_ACTIONS),
  avatarUrl: v.optional(v.nullable(v.string())),
  requestId: v.optional(filledText('requestId')),
  pending: v.optional(v.boolean()),
})
/** Somebody in the strip above the messages. */
export type FriendEntry = Readonly<v.InferOutput<typeof friendSchema>>

/** The messages tab as it was when all of it could be read last. */
export interface MessagesHubRecord {
  readonly friends: readonly FriendEntry[]
  readonly conversations: readonly ConversationSummary[]
  readonly strangerConversations: readonly ConversationSummary[]
  readonly notifications: readonly NotificationItem[]
}

/**
 * A Set drops repeats, so [a, b, a] has three items but a set of two, and the check fails. An
 * empty list passes.
 */
const uniqueBy = <Item>(read: (item: Item) => unknown) =>
  v.check((items: Item[]) => new Set(items.map(read)).size === items.length)

const recordSchema = v.object({
  friends: v.pipe(
    v.array(friendSchema),
    uniqueBy(({ userId }) => userId),
  ),
  conversations: v.array(v.unknown()),
  strangerConversations: v.array(v.unknown()),
  notifications: v.pipe(
    v.array(notificationSchema),
    uniqueBy(({ notificationId }) => notificationId),
    uniqueBy(({ cursor }) => cursor),
  ),
})

/** Null when anything in it is broken. What people wrote to each other is left out. */
export function normalizeMessagesHubRecord(value: unknown): MessagesHubRecord | null {
  const record = decodeOrNull(recordSchema, value)
  if (!record) return null
  const { friends, notifications, conversations: items, strangerConversations: strangers } = record
  // The two lists are dressed as one conversation page, so that the inbox's decoder and its rules
  // serve here, too. The count is simply the length of the list.
  const page = decodeConversationPage({ items, strangerFolder: { count: strangers.length, items: strangers } })
  if (!page.ok) return null
  // Freezing is shallow: the record and its four lists can't be changed, but this doesn't freeze
  // the entries in them.
  return Object.freeze({
    friends: Object.freeze(friends),
    conversations: Object.freeze(page.data.items.map(withoutLatestMessage)),
    strangerConversations: Object.freeze(page.data.strangerItems.map(withoutLatestMessage)),
    notifications: Object.freeze(notifications),
  })
}
