import type { CreateChatConversation, CreateChatConversationOptions } from './conversation/conversation-types'

/** Holds the conversation of one chat page: its rows, its sending, and all that has to survive a bad connection. */
export function useCreateChatConversation(_options: CreateChatConversationOptions): CreateChatConversation {
  throw new Error('not built yet')
}
