import { inboxAccountKey } from '../inbox/read-confirmations'

/**
 * Keeps one thing for each conversation, for as long as the same person is signed in. It outlives the page, but no word of
 * anybody's messages is ever stored.
 */
export function createConversationMemory<Kept>(make: (conversationId: string, isCurrent: () => boolean) => Kept) {
  let accountKey = ''
  const kept = new Map<string, Kept>()
  return (conversationId: string): Kept => {
    const key = inboxAccountKey()
    if (key !== accountKey) kept.clear()
    accountKey = key
    const one = kept.get(conversationId) ?? make(conversationId, () => inboxAccountKey() === key)
    kept.set(conversationId, one)
    return one
  }
}
