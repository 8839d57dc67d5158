import { computed, type ComputedRef } from 'vue'
import type { CreateChatConversation, ReadableHistory } from '../../chat/conversation/conversation-types'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { Rows } from '../../chat/messages/row-list'
import { visibleChatMessages } from '../../chat/messages/visible-messages'

type ShownConversation = Pick<CreateChatConversation, 'messages' | 'historyPrefixMessages' | 'readableHistory'>

/** What other rooms add to the list: notices, voice messages that are still on their way. */
export type RowSource = (rows: Rows) => Rows

/** Names the chat that is being restored. */
export type EarlyHistory = Pick<ReadableHistory, 'chatId' | 'activePreset'>

/** The rows of the list, from the oldest. A row that says the same as before is the same record, so only others are drawn. */
export function useDisplayedRows(
  { messages, historyPrefixMessages, readableHistory }: ShownConversation,
  sources: readonly RowSource[] = [],
  prepareEarly: (rows: Rows, history: EarlyHistory) => Rows = (rows) => rows,
): ComputedRef<Rows> {
  const withoutCards = createCardRemover()
  const earlier = computed(() => visibleChatMessages(historyPrefixMessages.value.map(withoutCards)))
  const own = computed(() => {
    const rows = sources.reduce<Rows>((list, add) => add(list), messages.value.map(withoutCards))
    return [...earlier.value, ...visibleChatMessages(rows)]
  })
  // While a chat is being restored, its newest page can be read before the rest is there.
  const early = computed(() => {
    const { value: history } = readableHistory
    return history?.rows && visibleChatMessages(prepareEarly(history.rows, history))
  })
  return computed(() => early.value ?? own.value)
}

/** The page has a card of its own for finished stories. */
function createCardRemover(): (row: ChatDisplayMessage) => ChatDisplayMessage {
  const known = new WeakMap<ChatDisplayMessage, ChatDisplayMessage>()
  return (row) => {
    if (!row.storyCards?.length) return row
    const plain = known.get(row) ?? { ...row, storyCards: [] }
    known.set(row, plain)
    return plain
  }
}
