import { recentTimeLabel } from '@/lib/date-time'
import type { ChatDisplayMessage, TurnStatus } from '../../chat/messages/display-message'
import type { VoiceBubble } from '../../chat/messages/voice-bubble'
import { showsChatTime } from '../../chat/messages/visible-messages'
import { HEARD_WITHOUT_REPLY } from '../../chat/voice/outbox/describe-voice-failure'

/** How the reply to a message stands, shown with the reply. */
export type ReplyFeedback = { text: TurnStatus } | { voice: VoiceBubble }

export interface ChatRow {
  message: ChatDisplayMessage
  /** Above the row, when some time has passed. */
  timeLabel: string
  indicator: OutgoingIndicator | null
  feedback: ReplyFeedback | null
  /** How its own delivery went is told with the reply. */
  isFeedbackMoved: boolean
}

export type OutgoingIndicator = 'sending' | 'retrying' | 'check' | 'reload' | 'resend' | 'details'

type Messages = readonly ChatDisplayMessage[]

function feedbackOf(message: ChatDisplayMessage, isRestoring: boolean): ReplyFeedback | null {
  if (message.role !== 'user') return null
  const { voice, status, userMessageEventId } = message
  if (!voice) return status?.replyMessageId ? { text: status } : null
  if (voice.state === 'failed') {
    const isDelivered = voice.failureCode === HEARD_WITHOUT_REPLY && userMessageEventId
    return voice.inAgentConversation || isDelivered ? { voice } : null
  }
  const isReadOnly = isRestoring || message.metadata?.historyReadOnly === true
  const isWaiting = voice.replyReadFailed || voice.recoveryPending
  const isKnown = voice.inAgentConversation || userMessageEventId || voice.replyReadFailed
  return !isReadOnly && !voice.agentProcessing && isWaiting && isKnown ? { voice } : null
}

interface PlacedFeedback {
  rows: Messages
  /** By the id of the row that shows it. */
  feedback: ReadonlyMap<string, ReplyFeedback>
  /** Rows whose own status stands with their reply. */
  moved: ReadonlySet<string>
}

/** Puts what is to be said of a reply where the reply is, or will be. */
export function placeReplyFeedback(messages: Messages, isRestoring: boolean): PlacedFeedback {
  const told = messages.flatMap((message) => {
    const feedback = feedbackOf(message, isRestoring)
    return feedback ? [{ message, feedback }] : []
  })
  if (told.length === 0) return { rows: messages, feedback: new Map(), moved: new Set() }
  const rows = [...messages]
  const feedback = new Map<string, ReplyFeedback>()
  for (const { message, feedback: own } of told) {
    const wantedId = 'voice' in own ? `voice-reply-${own.voice.voiceMessageId}` : (own.text.replyMessageId ?? '')
    const reply = findReply(rows, wantedId, message.userMessageEventId)
    if (!reply) {
      const { timestamp } = message
      rows.splice(rows.indexOf(message) + 1, 0, { id: wantedId, role: 'assistant', content: '', timestamp })
    }
    feedback.set(reply?.id ?? wantedId, own)
  }
  return { rows, feedback, moved: new Set(told.map(({ message }) => message.id)) }
}

function findReply(rows: Messages, id: string, eventId: string | undefined): ChatDisplayMessage | undefined {
  const replies = rows.filter(({ role, assetNotice }) => role === 'assistant' && !assetNotice)
  const named = replies.find((row) => row.id === id)
  if (named || !eventId) return named
  return replies.filter(({ replyToUserMessageEventId }) => replyToUserMessageEventId === eventId).at(-1)
}

/** What stands beside a text that is on its way, or didn't arrive. */
export function outgoingIndicatorFor(message: ChatDisplayMessage): OutgoingIndicator | null {
  const { role, voice, status, seq, userMessageEventId } = message
  if (role !== 'user' || voice || !status) return null
  const { kind, action, busy } = status
  const isUnconfirmed = Boolean(status.unconfirmedSend) && seq === undefined && !userMessageEventId
  if (busy) return 'retrying'
  if (kind === 'sending') return 'sending'
  if (action === 'reload') return isUnconfirmed ? 'check' : 'reload'
  if (action === 'resend' && (isUnconfirmed || kind === 'not-sent' || kind === 'failed')) return 'resend'
  return isUnconfirmed || (kind === 'waiting' && !action) ? 'sending' : 'details'
}

/** What can only be sent again once nothing else is on its way. */
export const waitsToBeSent = ({ message, indicator }: ChatRow): boolean =>
  indicator === 'resend' || message.voice?.state === 'failed'

/**
 * Gives the rows of a list. What says the same as before is the same record, so that a reply that is being written costs no
 * more in a long talk than in a short one.
 */
export function createChatRowBuilder(): (messages: Messages, isRestoring: boolean, now: number) => ChatRow[] {
  const known = new WeakMap<ChatDisplayMessage, ChatRow & { previous?: number; today: number }>()

  function rowOf(message: ChatDisplayMessage, previous: ChatDisplayMessage | undefined, today: number): ChatRow {
    const before = known.get(message)
    if (before && before.previous === previous?.timestamp && before.today === today) return before
    const row = {
      message,
      timeLabel: showsChatTime(message, previous) ? recentTimeLabel(message.timestamp, today) : '',
      indicator: outgoingIndicatorFor(message),
      feedback: null,
      isFeedbackMoved: false,
      previous: previous?.timestamp,
      today,
    }
    known.set(message, row)
    return row
  }

  return (messages, isRestoring, now) => {
    const { rows, feedback, moved } = placeReplyFeedback(messages, isRestoring)
    return rows.map((message, index) => {
      const row = rowOf(message, rows[index - 1], now)
      const own = feedback.get(message.id)
      const isFeedbackMoved = moved.has(message.id)
      if (!own && !isFeedbackMoved) return row
      return { ...row, indicator: isFeedbackMoved ? null : row.indicator, feedback: own ?? null, isFeedbackMoved }
    })
  }
}

const UNSAFE = /[^A-Za-z0-9-]/g

export const chatMessageElementId = (rowId: string): string =>
  `chat-message-${rowId.replace(UNSAFE, (character) => `_${character.charCodeAt(0).toString(16)}_`)}`
