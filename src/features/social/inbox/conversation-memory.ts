import { shallowReactive } from 'vue'
import { inboxAccountKey } from './read-confirmations'

/**
 * Keeps one thing for each conversation, for as long as the same person is signed in. It outlives the page, but not the
 * app.
 */
export function createConversationMemory<Kept>(make: (conversationId: string, isCurrent: () => boolean) => Kept) {
  let accountKey = ''
  const kept = shallowReactive(new Map<string, Kept>())
  /** A computed value that asks before it has read the map never hears of the first entry. */
  const ownOr = <Found, Nothing>(found: Found, nothing: Nothing): Found | Nothing =>
    inboxAccountKey() === accountKey ? found : nothing

  return {
    of(conversationId: string): Kept {
      const key = inboxAccountKey()
      if (key !== accountKey) kept.clear()
      accountKey = key
      const one = kept.get(conversationId) ?? make(conversationId, () => inboxAccountKey() === key)
      kept.set(conversationId, one)
      return one
    },
    find: (conversationId: string): Kept | undefined => ownOr(kept.get(conversationId), undefined),
    all: (): [conversationId: string, kept: Kept][] => ownOr([...kept], []),
  }
}
