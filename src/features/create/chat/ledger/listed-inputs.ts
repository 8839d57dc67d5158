import type { InputIntent } from '../api/chat-records'

/** One attempt to send a message, and the chat that it was made in. */
export interface ListedAttempt {
  chatId: string
  attemptId: string
}

/** What the server's lists of inputs say of one message, over all attempts to send it. */
export interface ListedMessage {
  messageId: string
  text: string
  /** The attempt that the server has taken. With one, the others don't matter. */
  accepted?: ListedAttempt
  /** The server works on that one. */
  isPending: boolean
  /** Attempts that were only announced, the newest first. */
  reserved: ListedAttempt[]
}

export type Medium = 'text' | 'voice'

const isAccepted = ({ state, executionState = '' }: InputIntent): boolean =>
  state === 'accepted' || (state !== 'reserved' && ['pending', 'terminal'].includes(executionState))

/** Judges the whole lists of a talk's chats, which begin with the newest attempt. */
export function listedMessages(intents: readonly InputIntent[], medium: Medium = 'text'): ListedMessage[] {
  const messages = new Map<string, ListedMessage>()
  const own = intents.filter((intent) => intent.medium === medium && intent.state !== 'superseded')
  for (const intent of own) {
    const { logicalMessageId: messageId, attemptId, chatId, draftText: text } = intent
    const message = messages.get(messageId) ?? { messageId, text, isPending: false, reserved: [] }
    messages.set(messageId, message)
    if (!isAccepted(intent)) message.reserved.push({ chatId, attemptId })
    else if (!message.accepted) {
      message.accepted = { chatId, attemptId }
      message.isPending = intent.executionState === 'pending'
    }
  }
  return [...messages.values()]
}
