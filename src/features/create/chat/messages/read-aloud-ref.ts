import { creationReplyDeliveries } from './delivery-binding'
import type { BoundDelivery, ChatDisplayMessage, ReadAloudTarget } from './display-message'

/** What a row is read aloud by; null when there is nothing to read, or not all of it yet. */
export function resolveReadAloudRef(message: ChatDisplayMessage): ReadAloudTarget | null {
  const { content, kind, role, seq, readAloudRef, showThinking } = message
  if (!content.trim() || showThinking) return null
  if (kind === 'welcome') {
    const isWelcome = role === 'assistant' && readAloudRef?.kind === 'welcome' && readAloudRef.welcomeId.trim() !== ''
    return isWelcome ? readAloudRef : null
  }
  if (readAloudRef?.kind === 'message') return readAloudRef
  if (readAloudRef?.kind === 'turn' && role === 'assistant') return readAloudRef
  return seq !== undefined && Number.isSafeInteger(seq) && seq > 0 ? { kind: 'message', seq } : null
}

/** Equal for references to the same sound. */
export function readAloudTargetKey(target: ReadAloudTarget): string {
  const chat = target.chatId ? `chat:${encodeURIComponent(target.chatId)}:` : ''
  if (target.kind === 'welcome') return `${chat}welcome:${target.welcomeId}`
  return `${chat}${target.kind}:${target.kind === 'creation_delivery' ? target.deliveryId : target.seq}`
}

/** The deliveries that are read with a target: those of the one reply that it names. */
export function readAloudTargetDeliveries(
  messages: readonly ChatDisplayMessage[],
  target: ReadAloudTarget,
): readonly BoundDelivery[] {
  const { chatId: _chatId, ...wanted } = target
  return target.kind === 'welcome' ? [] : deliveriesReadAs(messages, readAloudTargetKey(wanted))
}

/** The same, for the key of a target. */
export function deliveriesReadAs(messages: readonly ChatDisplayMessage[], key: string): readonly BoundDelivery[] {
  const named = messages.filter((message) => {
    const ref = message.role === 'assistant' && message.creationReplyDelivery && resolveReadAloudRef(message)
    return ref && readAloudTargetKey(ref) === key
  })
  return named.length === 1 && named[0] ? creationReplyDeliveries(named[0]) : []
}
