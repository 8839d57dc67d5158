/*
 * Merges voice messages that are still on their way, and the replies they brought, into the rows
 * of a chat. mergePendingVoiceTurns first lets each user row of the history take over the voice of
 * the turn that matches it, and settles a certain failure there. It then works out a place for
 * each turn among those rows, sorts the turns by it and inserts what no row shows yet, the voice
 * before its replies. Insertions go into a copy, so the lists passed in keep their order and
 * length.
 */
import type { DeliveryReceipt } from '../creation-delivery-decode'
import type { VoiceOutboxStage } from '../voice/outbox/voice-outbox-entry'
import type { ChatDisplayMessage } from './display-message'
import type { VoiceBubble } from './voice-bubble'
import { voiceRow } from './voice-rows'

/** A voice message that the history may not show yet. */
export interface PendingVoiceTurn {
  clientRequestId: string
  /** That of the latest attempt. */
  inputAttemptId?: string
  bubble: VoiceBubble
  stage: VoiceOutboxStage
  /** The server says so itself. */
  failureConfirmed?: boolean
  /**
   * When absent, the time of the first reply stands in, then that of the last row shown, then 0.
   */
  timestamp?: number
  /** The last message of the chat when the voice was recorded. */
  historyAfterSeq?: number
  userMessageEventId?: string
  seq?: number
  chatId?: string
  creationDeliveryRef?: DeliveryReceipt
  reply?: ChatDisplayMessage
  replies?: ChatDisplayMessage[]
  /** How looking for its outcome goes. */
  readState?: 'idle' | 'loading' | 'failed'
}

type BubbleOf = (clientRequestId: string) => VoiceBubble | null | undefined

/** Where a pending voice turn belongs among the rows. */
export function pendingVoiceInsertIndex(
  messages: readonly ChatDisplayMessage[],
  { historyAfterSeq: after }: Pick<PendingVoiceTurn, 'historyAfterSeq'>,
  timestamp: number,
): number {
  const hasPlace = after !== undefined && Number.isSafeInteger(after) && after >= 0
  if (hasPlace) {
    const first = messages.findIndex(({ seq }) => Number.isSafeInteger(seq))
    // The loaded history begins later than the voice, so the voice goes in front of its first
    // numbered row. With no numbered row first is -1, and the 0 can't exceed after.
    if ((messages[first]?.seq ?? 0) > after) return first
  } else if (messages[0] && timestamp < messages[0].timestamp) return 0

  // Only a user row ends the search, so replies are passed over: with after 4 and the rows user 3,
  // assistant 4, assistant 5, user 6 the index is 3. A row without a number is compared by time.
  const next = messages.findIndex(({ role, seq, timestamp: shownAt }) => {
    if (role !== 'user') return false
    return hasPlace && seq !== undefined && Number.isSafeInteger(seq) ? seq > after : shownAt > timestamp
  })
  return next < 0 ? messages.length : next
}

/** Shows the pending voice turns and their replies among the rows of the history, each once. */
export function mergePendingVoiceTurns(
  messages: readonly ChatDisplayMessage[],
  turns: readonly PendingVoiceTurn[],
  bubbleOf: BubbleOf = () => null,
): ChatDisplayMessage[] {
  const shown = messages.map((message) => withPendingVoice(message, turnOf(message, turns), bubbleOf))
  // Starts with the carriers in the history and is shared by all turns, so that no turn adds a
  // second carrier for the same delivery.
  const foldedIds = new Set(messages.flatMap(({ creationDelivery }) => creationDelivery?.deliveryId ?? []))
  const lastTime = shown.at(-1)?.timestamp ?? 0
  const placed = turns
    .map((turn) => {
      const timestamp = turn.timestamp ?? repliesOf(turn)[0]?.timestamp ?? lastTime
      return { turn, timestamp, index: pendingVoiceInsertIndex(shown, turn, timestamp) }
    })
    .sort((first, second) => first.index - second.index || first.timestamp - second.timestamp)

  const rows = [...shown]
  for (const { turn, timestamp, index } of placed) {
    // index counts in shown, while rows grows with each insertion, so the place is found again
    // through the row that follows. Two turns with the same follower both go right before it, the
    // later one second, which keeps them in order of time.
    const follower = shown[index]
    if (!rows.some((row) => showsTurn(row, turn))) {
      const voice = bubbleOf(turn.clientRequestId) ?? turn.bubble
      const { userMessageEventId, seq } = turn
      const row = voiceRow(voice, { timestamp, userMessageEventId, seq })
      rows.splice(follower ? rows.indexOf(follower) : rows.length, 0, row)
    }
    addReplies(rows, turn, foldedIds)
  }
  return rows
}

const repliesOf = ({ replies, reply }: PendingVoiceTurn): ChatDisplayMessage[] => replies ?? (reply ? [reply] : [])

const showsTurn = ({ role, voice, userMessageEventId }: ChatDisplayMessage, turn: PendingVoiceTurn): boolean =>
  role === 'user' &&
  (voice?.voiceMessageId === turn.bubble.voiceMessageId ||
    (userMessageEventId !== undefined && userMessageEventId === turn.userMessageEventId))

function addReplies(rows: ChatDisplayMessage[], turn: PendingVoiceTurn, foldedIds: Set<string>): void {
  const replies = repliesOf(turn)
  let last = rows.findIndex((row) => showsTurn(row, turn))
  for (const reply of replies) {
    const known = rows.findIndex(({ id, role, seq }) => {
      return id === reply.id || (role === 'assistant' && seq !== undefined && seq === reply.seq)
    })
    if (known >= 0) {
      // The next reply goes behind the one already there: with the voice at 0 and reply 5 at 1, a
      // new reply 6 is put in at 2.
      last = known
      continue
    }
    const { deliveryId } = reply.creationDelivery ?? {}
    if (deliveryId !== undefined) {
      if (foldedIds.has(deliveryId)) continue
      foldedIds.add(deliveryId)
    } else if (replies.length === 1 && rows.some((row) => answers(row, turn))) continue
    last += 1
    rows.splice(last, 0, reply)
  }
}

/**
 * Carriers and notices don't count as an answer. addReplies asks this only for a turn with a
 * single reply, which is then left out even if its id and number differ from the row's.
 */
const answers = (row: ChatDisplayMessage, { userMessageEventId }: PendingVoiceTurn): boolean =>
  row.role === 'assistant' &&
  !row.creationDelivery &&
  !row.assetNotice &&
  userMessageEventId !== undefined &&
  row.replyToUserMessageEventId === userMessageEventId

function turnOf(message: ChatDisplayMessage, turns: readonly PendingVoiceTurn[]): PendingVoiceTurn | undefined {
  const { role, voice, userMessageEventId, inputAttemptId } = message
  if (role !== 'user') return undefined
  const byName = voice
    ? turns.find(({ bubble }) => bubble.voiceMessageId === voice.voiceMessageId)
    : turns.find((turn) => userMessageEventId !== undefined && turn.userMessageEventId === userMessageEventId)
  // A row whose voice or event id fits no turn can still be matched by its attempt. Two missing
  // ids are not a match.
  return byName ?? turns.find((turn) => inputAttemptId !== undefined && attemptOf(turn) === inputAttemptId)
}

const attemptOf = ({ inputAttemptId, clientRequestId }: PendingVoiceTurn): string => inputAttemptId ?? clientRequestId

function withPendingVoice(
  message: ChatDisplayMessage,
  turn: PendingVoiceTurn | undefined,
  bubbleOf: BubbleOf,
): ChatDisplayMessage {
  const own = message.voice ?? (turn && (bubbleOf(turn.clientRequestId) ?? turn.bubble))
  if (message.role !== 'user' || !own) return message
  const settled = turn && isFailureConfirmed(message, own, turn) ? failedBubble(message, own, turn) : own
  // The marks are laid over last, so while the turn's bubble is processing they win over the false
  // values that failedBubble sets.
  const voice = turn?.bubble.agentProcessing ? { ...settled, ...processingMarks(turn.bubble) } : settled
  const { markdownNodes, ...row } = message
  // A row that already has this very voice record, the matching id and no content is returned
  // itself and keeps its identity.
  const isUnchanged = voice === message.voice && message.id === `voice-${voice.voiceMessageId}` && !message.content
  return isUnchanged && !markdownNodes ? message : voiceRow(voice, row)
}

const processingMarks = ({ recoveryPending, replyReadFailed }: VoiceBubble): Partial<VoiceBubble> => ({
  agentProcessing: true,
  recoveryPending,
  replyReadFailed,
})

/** The history can still show a message as being sent when its failure is certain. */
function isFailureConfirmed(message: ChatDisplayMessage, own: VoiceBubble, turn: PendingVoiceTurn): boolean {
  // A missing name proves nothing, so only two different names speak against the match.
  const isSame = (shown?: string, expected?: string): boolean => !shown || !expected || shown === expected
  return (
    turn.failureConfirmed === true &&
    turn.stage === 'failed' &&
    turn.bubble.state === 'failed' &&
    turn.bubble.voiceMessageId === own.voiceMessageId &&
    (own.state === 'uploading' || own.state === 'sending') &&
    isSame(message.clientRequestId, turn.clientRequestId) &&
    isSame(message.inputAttemptId, attemptOf(turn)) &&
    isSame(message.userMessageEventId, turn.userMessageEventId)
  )
}

function failedBubble(message: ChatDisplayMessage, own: VoiceBubble, turn: PendingVoiceTurn): VoiceBubble {
  const { failureMessage, failureCode, failureStage, canRetry, canDiscard } = turn.bubble
  // One known event id is enough to count the voice as part of the conversation. It can then be
  // neither retried nor discarded, whatever the turn's bubble allows.
  const inAgentConversation = Boolean(
    own.inAgentConversation || turn.bubble.inAgentConversation || message.userMessageEventId || turn.userMessageEventId,
  )
  return {
    ...own,
    state: 'failed',
    failureMessage,
    failureCode,
    failureStage,
    inAgentConversation,
    canRetry: inAgentConversation ? false : canRetry,
    canDiscard: inAgentConversation ? false : canDiscard,
    agentProcessing: false,
    recoveryPending: false,
    replyReadFailed: false,
    recoveryBusy: false,
  }
}
