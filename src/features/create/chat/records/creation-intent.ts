/*
 * Keeps one record per owner and conversation in steady storage, and later tells whether it is
 * there.
 */
import { isObjectRecord } from '@/lib/object-record'
import { steadyStorage } from '@/platform/steady-storage'
import { isChatLocalId } from './chat-local-id'

const keyOf = (owner: string, conversationId: string): string =>
  `lumo.createChat.creationIntent.v1:${owner}:${conversationId}`

/** Notes that a conversation is this owner's before the server makes its chat. */
export function saveCreationIntent(owner: string, conversationId: string): void {
  if (!isChatLocalId(owner) || !isChatLocalId(conversationId)) {
    throw new Error('creation_chat_creation_identity_invalid')
  }
  steadyStorage.set(keyOf(owner, conversationId), { owner, conversationId })
}

export function hasCreationIntent(owner: string, conversationId: string): boolean {
  const stored = steadyStorage.get(keyOf(owner, conversationId))
  // The key alone is ambiguous: owner `a:b` with `c` and owner `a` with `b:c` share one, so the
  // stored fields decide.
  return isObjectRecord(stored) && stored.owner === owner && stored.conversationId === conversationId
}
