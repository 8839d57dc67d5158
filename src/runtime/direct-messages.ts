/*
 * Offers the inbox API as three plain functions: open a conversation, send a text into it, and
 * look up who takes part. The id that openConversation returns is what fetchParticipants searches
 * for. Failures of the first two come back as values with ok false.
 */
import type { Attempt, DirectShareMessage } from '@/features/share/friends/direct-share-batch'
import { createDirectConversation, fetchConversations, sendMessage } from '@/features/social/inbox/inbox-api'
import type { InboxFailure } from '@/features/social/inbox/inbox-result'
import { chineseTextOr } from '@/lib/chinese-text'

/**
 * A retryable failure isn't definitive, so the caller can tell whether another attempt makes
 * sense.
 */
const failed = ({ message, retryable }: InboxFailure) => ({
  ...{ ok: false as const, message: chineseTextOr(message, ''), definitive: !retryable },
})

export async function openConversation(userId: string): Promise<Attempt<{ conversationId: string }>> {
  const result = await createDirectConversation(userId)
  return result.ok ? { ok: true, conversationId: result.data.conversationId } : failed(result)
}

export async function sendDirectMessage(message: DirectShareMessage): Promise<Attempt<{ messageId: string }>> {
  const result = await sendMessage({ ...message, kind: 'text' })
  return result.ok ? { ok: true, messageId: result.data.messageId } : failed(result)
}

/**
 * Searches the usual conversations and those with strangers. The list is empty when the fetch
 * fails or the id isn't among them.
 */
export async function fetchParticipants(conversationId: string): Promise<readonly string[]> {
  const page = await fetchConversations()
  const all = page.ok ? [...page.data.items, ...page.data.strangerItems] : []
  return all.find((conversation) => conversation.conversationId === conversationId)?.participantIds ?? []
}
