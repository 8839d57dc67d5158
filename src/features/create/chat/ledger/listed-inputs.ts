import type { InputIntent } from '../api/chat-records'

/** What the server's list of inputs says of one typed message, over all attempts to send it. */
export interface ListedMessage {
  chatId: string
  messageId: string
  text: string
  /** The attempt that the server has taken. It counts, whatever became of the others. */
  acceptedId?: string
  /** The server works on that one. */
  isPending: boolean
  /** Attempts that were only announced, the newest first. */
  reservedIds: string[]
}

const isAccepted = ({ state, executionState = '' }: InputIntent): boolean =>
  state === 'accepted' || (state !== 'reserved' && ['pending', 'terminal'].includes(executionState))

/** Judges a whole list, which begins with the newest attempt. */
export function listedMessages(chatId: string, intents: readonly InputIntent[]): ListedMessage[] {
  const messages = new Map<string, ListedMessage>()
  const typed = intents.filter((intent) => intent.chatId === chatId && intent.medium === 'text')
  for (const intent of typed.filter(({ state }) => state !== 'superseded')) {
    const { logicalMessageId: messageId, attemptId, draftText: text } = intent
    const message = messages.get(messageId) ?? { chatId, messageId, text, isPending: false, reservedIds: [] }
    messages.set(messageId, message)
    if (!isAccepted(intent)) message.reservedIds.push(attemptId)
    else if (!message.acceptedId) {
      message.acceptedId = attemptId
      message.isPending = intent.executionState === 'pending'
    }
  }
  return [...messages.values()]
}
