import { isObjectRecord } from '@/lib/object-record'
import { storage } from '@/platform/storage'
import { isChatLocalId } from './chat-local-id'

const keyOf = (owner: string, conversationId: string): string =>
  `lumo.createChat.creationIntent.v1:${owner}:${conversationId}`

/** Notes that a conversation is this owner's before the server makes its chat. Throws when the phone can't keep it. */
export function saveCreationIntent(owner: string, conversationId: string): void {
  if (!isChatLocalId(owner) || !isChatLocalId(conversationId)) {
    throw new Error('creation_chat_creation_identity_invalid')
  }
  try {
    storage.set(keyOf(owner, conversationId), { owner, conversationId })
  } catch (error) {
    throw new Error('creation_chat_creation_intent_unavailable', { cause: error })
  }
  if (!hasCreationIntent(owner, conversationId)) throw new Error('creation_chat_creation_intent_unavailable')
}

export function hasCreationIntent(owner: string, conversationId: string): boolean {
  try {
    const stored = storage.get(keyOf(owner, conversationId))
    return isObjectRecord(stored) && stored.owner === owner && stored.conversationId === conversationId
  } catch {
    return false
  }
}
