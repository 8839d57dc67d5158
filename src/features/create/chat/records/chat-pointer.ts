import { isObjectRecord } from '@/lib/object-record'
import { storage } from '@/platform/storage'

/** The chat that an owner had open last. */
export interface ChatPointer {
  /** The chat in which the conversation goes on now. */
  chatId: string
  /** The chat that the user knows it by. */
  rootChatId?: string
  /** The chats that the talk has come through, the oldest first. */
  earlier?: readonly string[]
  conversationId: string | null
  lastSeq: number
  /** In epoch milliseconds. */
  updatedAt: number
}

/** The chats of a talk, the open one first. For the user it is one talk, also across several chats. */
export function chatsOfTalk(pointer: Pick<ChatPointer, 'chatId' | 'rootChatId' | 'earlier'> | null): string[] {
  if (!pointer) return []
  const { chatId, earlier = [], rootChatId = chatId } = pointer
  return [...new Set([chatId, ...[...earlier].reverse(), rootChatId])]
}

const keyOf = (owner: string): string => `lumo.createChat.pointer.v1:${owner}`

export function readChatPointer(owner: string): ChatPointer | null {
  try {
    const stored = storage.get(keyOf(owner))
    if (!isObjectRecord(stored)) return null
    const { chatId, rootChatId, earlier, conversationId, lastSeq, updatedAt } = stored
    if (typeof chatId !== 'string' || typeof lastSeq !== 'number') return null
    return {
      chatId,
      ...(typeof rootChatId === 'string' && rootChatId && { rootChatId }),
      ...(Array.isArray(earlier) && { earlier: earlier.filter((one) => typeof one === 'string') }),
      conversationId: typeof conversationId === 'string' ? conversationId : null,
      lastSeq,
      updatedAt: Number(updatedAt) || 0,
    }
  } catch {
    return null
  }
}

// The pointer only saves a question to the server, so a phone that can't keep it goes on without.

export const storeChatPointer = (owner: string, pointer: ChatPointer): void =>
  ignoreFailure(() => storage.set(keyOf(owner), pointer))
export const removeChatPointer = (owner: string): void => ignoreFailure(() => storage.remove(keyOf(owner)))

function ignoreFailure(action: () => void): void {
  try {
    action()
  } catch {
    // Said above.
  }
}
