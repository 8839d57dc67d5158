import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { isChatLocalId } from './chat-local-id'

const localId = v.custom<string>(isChatLocalId)
const arrivalFields = {
  /** The chat that the window showed before it began a new conversation. */
  previousChatId: v.optional(localId),
  /** Nobody chose this chat: the tab was simply opened. */
  defaultEntry: v.optional(v.boolean()),
}

const targetSchema = v.variant('kind', [
  v.object({ kind: v.literal('chat'), chatId: localId, ...arrivalFields }),
  v.object({ kind: v.literal('new'), conversationId: localId, ...arrivalFields }),
])

/** What a window shows: a chat, or a conversation that has no chat yet. */
export type ChatWindowTarget = v.InferOutput<typeof targetSchema> & {
  /** Only the address names it, which may have been written for somebody else. */
  isFromAddress?: boolean
}

export const decodeChatWindowTarget = (value: unknown): ChatWindowTarget | null => decodeOrNull(targetSchema, value)

/** Two targets are the same when they name the same chat or conversation, however the window came to it. */
export function isSameTarget(first: ChatWindowTarget | null, second: ChatWindowTarget | null): boolean {
  return first === second || (first !== null && second !== null && identityOf(first) === identityOf(second))
}

const identityOf = (target: ChatWindowTarget): string =>
  target.kind === 'chat' ? `chat:${target.chatId}` : `new:${target.conversationId}`

/** The target that an address names. */
export function targetOfQuery(query: Readonly<Record<string, string | undefined>>): ChatWindowTarget | null {
  const { chatId, chatOperation, conversationId } = query
  if (isChatLocalId(chatId)) return { kind: 'chat', chatId }
  if (chatOperation === 'new' && isChatLocalId(conversationId)) return { kind: 'new', conversationId }
  return null
}

/** The same query with another target in it. */
export function queryWithTarget(
  query: Readonly<Record<string, string>>,
  target: ChatWindowTarget,
): Record<string, string> {
  const { chatId: _chatId, chatOperation: _operation, conversationId: _conversationId, ...others } = query
  return target.kind === 'chat'
    ? { ...others, chatId: target.chatId }
    : { ...others, chatOperation: 'new', conversationId: target.conversationId }
}
