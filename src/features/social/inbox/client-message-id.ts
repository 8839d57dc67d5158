import { createUuid } from '@/platform/random'

/** The server takes a message with a known id for the same message. */
export function createConversationClientMessageId({
  conversationId,
  nonce,
}: {
  conversationId: string
  nonce?: string
}) {
  return `msg-${conversationId}-${nonce?.trim() || createUuid()}`.replace(/[^\w.:-]/g, '-')
}
