/*
 * Turns the server's list replies into typed pages, or into a code for the rule that was broken. A
 * page is taken whole or not at all. Notifications and messages share one walk through their
 * items, which carries the last place and the ids seen so far, while a small reader for each kind
 * decides whether an item may follow. Conversations have no cursor; their two lists share one set
 * of ids instead.
 */
import * as v from 'valibot'
import { decodeOrNull, wholeNumber, wholeNumberFrom } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import {
  conversationSchema,
  sentNotificationSchema,
  threadMessageSchema,
  type ConversationSummary,
  type NotificationItem,
  type ThreadMessage,
} from './inbox-records'

export interface ConversationPage {
  items: readonly ConversationSummary[]
  /**
   * Equals the length of strangerItems, or the page is refused.
   */
  strangerCount: number
  strangerItems: readonly ConversationSummary[]
}
interface PageOf<Item> {
  items: readonly Item[]
  /** Null: nothing comes after it. */
  nextCursor: number | null
}
export type NotificationPage = PageOf<NotificationItem>
export type MessagePage = PageOf<ThreadMessage>

/** The page, or the code of the rule that it breaks. */
export type Decoded<T> = { ok: true; data: T } | { ok: false; reason: string }
const refused = (reason: string) => ({ ok: false as const, reason })

/**
 * An empty array is a valid list; null means that there is no list.
 */
const itemsOf = (reply: unknown): unknown[] | null =>
  isObjectRecord(reply) && Array.isArray(reply.items) ? reply.items : null

export function decodeConversationPage(reply: unknown): Decoded<ConversationPage> {
  const wanted = itemsOf(reply)
  if (!wanted) return refused('conversation_page_missing_items')
  // Filled by the main list and then handed to the folder, so a conversation that stands in both
  // is refused.
  const seen = new Set<string>()
  const items = readConversations(wanted, seen)
  if (!items) return refused('conversation_page_invalid_item')
  const folder = isObjectRecord(reply) ? reply.strangerFolder : undefined
  const folded = itemsOf(folder)
  const strangerCount = isObjectRecord(folder) ? decodeOrNull(wholeNumber, folder.count) : null
  // The folder has to be there even when it is empty. Its count may be 0, hence the comparison
  // with null.
  if (!folded || strangerCount === null) return refused('conversation_page_invalid_stranger_folder')
  const strangerItems = readConversations(folded, seen)
  if (!strangerItems) return refused('conversation_page_invalid_stranger_item')
  if (strangerCount !== strangerItems.length) return refused('conversation_page_stranger_count_mismatch')
  return { ok: true, data: { items, strangerCount, strangerItems } }
}

/** No conversation stands twice in all lists together. */
function readConversations(values: unknown[], seen: Set<string>): ConversationSummary[] | null {
  const items: ConversationSummary[] = []
  for (const value of values) {
    const item = decodeOrNull(conversationSchema, value)
    // A repeated conversation fails the list instead of being skipped, since the folder's count
    // has to match its rows.
    if (!item || seen.has(item.conversationId)) return null
    seen.add(item.conversationId)
    items.push(item)
  }
  return items
}

export const decodeNotificationPage = (reply: unknown, afterCursor: number): Decoded<NotificationPage> =>
  decodePage('notification_page', reply, afterCursor, (value, last, seen) => {
    const item = decodeOrNull(sentNotificationSchema, value)
    // Cursors must grow but may skip: after 7, 12 is fine, while 7 or 5 is refused.
    const isNext = item && item.cursor > last && !seen.has(item.notificationId)
    return isNext ? { item, id: item.notificationId, place: item.cursor } : null
  })

/** Messages have no gaps: the first of a page was said right after the last known one. */
export const decodeMessagePage = (
  reply: unknown,
  conversationId: string,
  afterSequence: number,
): Decoded<MessagePage> =>
  decodePage('message_page', reply, afterSequence, (value, last, seen) => {
    const item = decodeOrNull(threadMessageSchema, value)
    // After 41 only 42 will do. A missing message would otherwise go unnoticed.
    const isNext = item?.conversationId === conversationId && item.sequence === last + 1 && !seen.has(item.messageId)
    return isNext ? { item, id: item.messageId, place: item.sequence } : null
  })

/**
 * Hands back id and place beside the item, so that the walk needn't know which fields hold them.
 */
type ReadItem<Item> = (
  value: unknown,
  last: number,
  seen: ReadonlySet<string>,
) => { item: Item; id: string; place: number } | null

function decodePage<Item>(name: string, reply: unknown, after: number, read: ReadItem<Item>): Decoded<PageOf<Item>> {
  const values = itemsOf(reply)
  if (!values || !isObjectRecord(reply)) return refused(`${name}_missing_items`)
  // A cursor that is left out is refused, because undefined isn't null.
  const nextCursor = v.safeParse(v.nullable(wholeNumberFrom(after)), reply.nextCursor)
  if (!nextCursor.success) return refused(`${name}_invalid_cursor`)
  const items: Item[] = []
  const seen = new Set<string>()
  // Starts from the question, so the first item is measured against what the caller already has.
  let last = after
  for (const value of values) {
    const found = read(value, last, seen)
    if (!found) return refused(`${name}_invalid_item`)
    items.push(found.item)
    seen.add(found.id)
    last = found.place
  }
  // A cursor must point at the last item: after 40, with 41 and 42 on the page, it is 42 or null.
  // On an empty page it can be null or 40 itself.
  if (nextCursor.output !== null && nextCursor.output !== last) return refused(`${name}_cursor_mismatch`)
  return { ok: true, data: { items, nextCursor: nextCursor.output } }
}
