import * as v from 'valibot'
import { createAccountSnapshotCache, type AccountSnapshotCache } from '@/features/account/account-snapshot-cache'
import { decodeOrNull } from '@/lib/decode'
import { PAGE_CACHE_DOMAIN_CREATE_CHAT, PAGE_CACHE_LONG_TTL_MS } from '@/platform/page-cache'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import { historyCacheMessages, isCachedChatMessage, type CachedChatMessage } from '../../chat/support/chat-snapshots'

export interface SnapshotScope {
  ownerId: string
  chatId: string
}

const MOST_ROWS = 20

const snapshotSchema = v.object({
  scope: v.object({ ownerId: v.string(), chatId: v.string() }),
  items: v.pipe(v.array(v.custom<CachedChatMessage>(isCachedChatMessage)), v.minLength(1)),
  ending: v.optional(v.unknown()),
})

/** A talk as the phone keeps it. */
export interface ConversationSnapshot {
  items: readonly CachedChatMessage[]
  /** What its end has told of its story. */
  ending?: unknown
}

/** The rows without a reply that is still being written, or that a message still waits for the rest of. */
export function wholeRows(rows: readonly ChatDisplayMessage[]): ChatDisplayMessage[] {
  const awaitedIds = new Set(rows.map(({ status }) => status?.replyMessageId))
  return rows.filter(({ id, showThinking }) => !showThinking && !awaitedIds.has(id))
}

/** Keeps the last rows of each chat and how its story stood, so that both are there before the server has answered. */
export function createConversationSnapshotCache() {
  const cacheOf = ({ ownerId, chatId }: SnapshotScope): AccountSnapshotCache =>
    createAccountSnapshotCache({
      domain: PAGE_CACHE_DOMAIN_CREATE_CHAT,
      schemaVersion: 2,
      ttlMs: PAGE_CACHE_LONG_TTL_MS,
      subScope: `chat.${encodeURIComponent(chatId)}`,
      readAccountId: () => ownerId,
    })

  return {
    /** Empty when the phone has none, or not all of it can be trusted. */
    async read({ ownerId, chatId }: SnapshotScope): Promise<ConversationSnapshot> {
      if (!ownerId || !chatId) return { items: [] }
      const stored = decodeOrNull(snapshotSchema, await cacheOf({ ownerId, chatId }).read())
      const isOwn = stored?.scope.ownerId === ownerId && stored.scope.chatId === chatId
      return isOwn ? { items: historyCacheMessages(stored.items), ending: stored.ending } : { items: [] }
    },
    /** Takes what has been said so far; the rest of a reply comes from the next visit's server. */
    async write(scope: SnapshotScope, rows: readonly ChatDisplayMessage[], ending?: unknown): Promise<void> {
      if (!scope.ownerId || !scope.chatId) return
      const items = historyCacheMessages(wholeRows(rows)).slice(-MOST_ROWS)
      if (items.length > 0 && items.every(isCachedChatMessage)) await cacheOf(scope).write({ scope, items, ending })
      else if (items.length === 0) await cacheOf(scope).drop()
    },
  }
}
