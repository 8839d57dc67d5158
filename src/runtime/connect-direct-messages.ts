/*
 * Hands the inbox API to two connection objects: shareConnections gets what sharing a work needs,
 * safetyConnections gets the lookup of who takes part in a conversation. Nothing is sent until one
 * of these functions is called. Answers of the API are flattened on the way, so callers see an id
 * or a failure and not the nested data.
 */
import { shareConnections } from '@/features/share/share-connections'
import { createConversationClientMessageId } from '@/features/social/inbox/client-message-id'
import { createDirectConversation, fetchConversations, sendMessage } from '@/features/social/inbox/inbox-api'
import type { InboxFailure } from '@/features/social/inbox/inbox-result'
import { safetyConnections } from '@/features/support/safety-connections'
import { chineseTextOr } from '@/lib/chinese-text'

/**
 * A failure counts as definitive exactly when it isn't retryable: retryable true gives definitive
 * false.
 */
const failed = ({ message, retryable }: InboxFailure) => ({
  ok: false as const,
  message: chineseTextOr(message, ''),
  definitive: !retryable,
})

/** For sending a work to a friend, and for blocking a person one talks to. */
export function connectDirectMessages(): void {
  shareConnections.directMessages = {
    createMessageId: (conversationId) => createConversationClientMessageId({ conversationId }),
    async openConversation(userId) {
      const result = await createDirectConversation(userId)
      return result.ok ? { ok: true, conversationId: result.data.conversationId } : failed(result)
    },
    async send(message) {
      const result = await sendMessage({ ...message, kind: 'text' })
      return result.ok ? { ok: true, messageId: result.data.messageId } : failed(result)
    },
  }
  safetyConnections.fetchParticipants = async (conversationId) => {
    const page = await fetchConversations()
    const all = page.ok ? [...page.data.items, ...page.data.strangerItems] : []
    // A failed fetch and an id that isn't in the answer both end in an empty list.
    return all.find((conversation) => conversation.conversationId === conversationId)?.participantIds ?? []
  }
}
