/*
 * Builds the assistant rows that a finished turn adds to the chat. A turn with replyItems gives
 * one row for each item that has something to say; without them, a single row is made from its
 * reply text or from the server's word on the user's answer. Both ways end in the same step, which
 * binds the creation deliveries to the rows.
 */
import type { ReadAloudRef, ReplyItem } from '../api/chat-records'
import { creationAnswerMessage, type CreationAnswerState } from '../creation-answer-decode'
import type { CreationDeliveryState } from '../creation-delivery-decode'
import { parseChatMarkdown } from './chat-markdown'
import { bindCreationDeliveries } from './delivery-binding'
import type { ChatDisplayMessage } from './display-message'

/** What a finished turn has to say. */
export interface AnsweredTurn {
  clientRequestId: string
  userMessageEventId?: string
  reply: string
  /** Present also when the turn has no reply; then it is empty. */
  replyItems?: ReplyItem[]
  seq?: number
  timestamp?: number
  readAloudRef?: ReadAloudRef
  creationDeliveryState?: CreationDeliveryState
  creationAnswerState?: CreationAnswerState
}

/** The rows of a turn's replies; an empty record when it has none. */
export function buildAssistantReplies(turn: AnsweredTurn): {
  reply?: ChatDisplayMessage
  replies?: ChatDisplayMessage[]
} {
  // Absent states are left out entirely rather than set to undefined.
  const states = {
    ...(turn.creationDeliveryState && { creationDeliveryState: turn.creationDeliveryState }),
    ...(turn.creationAnswerState && { creationAnswerState: turn.creationAnswerState }),
  }
  // Presence decides, not length: with an empty replyItems the reply text isn't used.
  const built = turn.replyItems
    ? turn.replyItems.filter(isReply).map((item) => ({ ...replyOfItem(item, turn), ...states }))
    : singleReply(turn).map((reply) => ({ ...reply, ...states }))
  const replies = bindCreationDeliveries(built, turn.creationDeliveryState)
  // reply is the first of replies, the same object and not a further row.
  return replies[0] ? { reply: replies[0], replies } : {}
}

const isReply = ({ role, text }: ReplyItem): boolean => role === 'assistant' && text.trim() !== ''

/**
 * An item without its own event id takes the turn's, so that the row can still be traced to its
 * message. A createdAt that can't be read parses to NaN, which gives way to the turn's time.
 */
function replyOfItem(item: ReplyItem, turn: AnsweredTurn): ChatDisplayMessage {
  return {
    id: `seq-${item.seq}`,
    role: 'assistant',
    content: item.text,
    seq: item.seq,
    assetPresentation: item.assetPresentation,
    source: item.source,
    readAloudRef: item.readAloudRef,
    replyToUserMessageEventId: item.replyToUserMessageEventId ?? turn.userMessageEventId,
    timestamp: Date.parse(item.createdAt) || timeOf(turn),
    ...markdownOf(item.text),
  }
}

/** What the reply says; else what the server has to say about the user's answer. */
export function replyTextOf({ reply, creationAnswerState }: Pick<AnsweredTurn, 'reply' | 'creationAnswerState'>) {
  if (reply.trim()) return reply
  // May still be blank when there is no answer message either; singleReply then makes no row.
  return (creationAnswerState && creationAnswerMessage(creationAnswerState)) ?? reply
}

/**
 * The id comes from the client's request id, so building the same turn again gives the same id. A
 * seq of 0 is kept, since only undefined leaves it out.
 */
function singleReply(turn: AnsweredTurn): ChatDisplayMessage[] {
  const content = replyTextOf(turn)
  if (!content.trim()) return []
  const reply: ChatDisplayMessage = {
    id: `ai-voice-${turn.clientRequestId}`,
    role: 'assistant',
    content,
    replyToUserMessageEventId: turn.userMessageEventId,
    timestamp: timeOf(turn),
    ...(turn.seq !== undefined && { seq: turn.seq }),
    ...markdownOf(content),
    streamSteps: [],
    stepsCollapsed: true,
    readAloudRef: turn.readAloudRef,
  }
  return [reply]
}

const timeOf = ({ timestamp }: AnsweredTurn): number => timestamp ?? Date.now()

/** The member to spread into a row with this content. */
export function markdownOf(content: string): Pick<ChatDisplayMessage, 'markdownNodes'> {
  // Null means there is nothing to mark up, and the row then goes without the member.
  const markdownNodes = parseChatMarkdown(content)
  return markdownNodes ? { markdownNodes } : {}
}
