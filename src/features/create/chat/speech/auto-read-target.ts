import type { ReadAloudRef, ReplyItem } from '../api/chat-records'
import type { ConversationAutoRead } from '../conversation/conversation-types'
import type { ChatDisplayMessage } from '../messages/display-message'
import { resolveReadAloudRef } from '../messages/read-aloud-ref'
import { runDetached, tryOrDefault } from '../requests/detached'

interface ChatReply {
  reply: string
  replyItems?: readonly Pick<ReplyItem, 'seq' | 'text'>[]
  readAloudRef?: ReadAloudRef
  replySeq?: number | null
}

/** What became of sending a voice message, as far as it says which reply answers it. */
export interface SentVoiceMessage {
  ok: boolean
  clientRequestId: string
  /** It has failed, and may still turn out to be sent. */
  pending?: boolean
  result?: {
    voiceMessage: { userMessageEventId: string | null }
    chat: ChatReply & { userMessageEventId: string | null }
  }
}

interface PendingTarget {
  requestId: string
  generation: number
  userMessageEventId?: string
}

type Messages = readonly ChatDisplayMessage[]

/**
 * Has the reply to a voice message read aloud. The reply comes with the receipt of the message, or later with the history.
 */
export function createAutoReadTargetTracker(host: Pick<ConversationAutoRead, 'captureRequest' | 'expectRef'>) {
  let pending: PendingTarget | undefined

  const clear = (): void => void (pending = undefined)

  function expect(target: ReadAloudRef, { generation }: PendingTarget): void {
    clear()
    runDetached(() => host.expectRef(target, generation))
  }

  /** A receipt of the message that is waited for. */
  const find = ({ clientRequestId }: SentVoiceMessage): PendingTarget | undefined =>
    pending?.requestId === clientRequestId ? pending : undefined

  function rememberReceipt(sent: SentVoiceMessage): void {
    const own = find(sent)
    if (own && sent.ok && sent.result) own.userMessageEventId = eventIdOf(sent.result)
  }

  /** Call it whenever the rows change: a reply can come later than the receipt of its message. */
  function acceptHistory(messages: Messages): void {
    if (!pending) return
    const { requestId } = pending
    const eventId =
      pending.userMessageEventId ?? messages.find((row) => row.clientRequestId === requestId)?.userMessageEventId
    const target = eventId && findReplyTarget(messages, eventId)
    if (target) expect(target, pending)
  }

  return {
    /** Call it when a voice message sets out. */
    begin(clientRequestId: string): void {
      const request = tryOrDefault(() => host.captureRequest(), null)
      pending = request?.autoRead ? { requestId: clientRequestId, generation: request.generation } : undefined
    },
    /** The message has arrived; its reply is looked for in the history. */
    rememberReceipt,
    accept(sent: SentVoiceMessage, messages: Messages): void {
      const own = find(sent)
      if (!own || sent.pending) return
      if (!sent.ok || !sent.result) return clear()
      const target = readAloudTargetOf(sent.result.chat)
      if (target) return expect(target, own)
      rememberReceipt(sent)
      if (sent.result.chat.replyItems || !own.userMessageEventId) return clear()
      acceptHistory(messages)
    },
    acceptHistory,
    clear,
  }
}

const eventIdOf = ({ voiceMessage, chat }: NonNullable<SentVoiceMessage['result']>): string | undefined =>
  (voiceMessage.userMessageEventId || chat.userMessageEventId) ?? undefined

/** What a reply is read aloud by; null when it has no words, or can't be named yet. */
export function readAloudTargetOf({ reply, replyItems, readAloudRef, replySeq }: ChatReply): ReadAloudRef | null {
  if (replyItems) {
    const last = replyItems.at(-1)
    return last?.text.trim() ? messageTarget(last.seq) : null
  }
  if (!reply.trim()) return null
  const isNamed = readAloudRef?.kind === 'turn' || readAloudRef?.kind === 'message'
  if (isNamed && isPlace(readAloudRef.seq)) return { kind: readAloudRef.kind, seq: readAloudRef.seq }
  return messageTarget(replySeq)
}

const isPlace = (seq: unknown): seq is number => Number.isSafeInteger(seq) && Number(seq) > 0
const messageTarget = (seq?: number | null): ReadAloudRef | null => (isPlace(seq) ? { kind: 'message', seq } : null)

function findReplyTarget(messages: Messages, eventId: string): ReadAloudRef | undefined {
  const asked = messages.filter(({ role, userMessageEventId }) => role === 'user' && userMessageEventId === eventId)
  const askedAt = asked[0]?.seq
  if (asked.length !== 1 || !isPlace(askedAt)) return undefined
  return messages
    .filter(
      ({ replyToUserMessageEventId, seq }) => replyToUserMessageEventId === eventId && isPlace(seq) && seq > askedAt,
    )
    .sort((one, other) => Number(one.seq) - Number(other.seq))
    .flatMap((message) => spokenReplyTarget(message) ?? [])
    .at(-1)
}

function spokenReplyTarget(message: ChatDisplayMessage): ReadAloudRef | null {
  const { role, assetNotice, creationDelivery, content } = message
  if (role !== 'assistant' || assetNotice || creationDelivery) return null
  const ref = resolveReadAloudRef(message)
  return ref && readAloudTargetOf({ reply: content, readAloudRef: ref })
}
