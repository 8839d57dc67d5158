import { serverTimeOf } from '@/platform/clock'
import { TURN_FAILURE_CODES } from '../conversation/chat-errors'
import { markdownOf } from '../messages/assistant-replies'
import type { ChatDisplayMessage, TurnStatus } from '../messages/display-message'
import { insertAt, replaceRow, type Rows } from '../messages/row-list'
import type { PendingTurn } from '../records/pending-turns'
import { attemptIdOf, isRetryBlocked, messageIdOf, standingOf } from './standing'

/** What is being done about a message. */
export type MessageStep =
  /** Nothing. */
  | 'resting'
  | 'sending'
  /** Its reply is awaited. */
  | 'answering'
  /** The same, once the interview's material is ready. */
  | 'gathering'
  /** The server is asked what became of it. */
  | 'asking'
  /** The same, and somebody waits for it. */
  | 'checking'
  /** The page has looked for the reply long enough. */
  | 'paused'
  /** Nobody knows what became of it. */
  | 'lost'
  | 'over'

/** A typed message that the history doesn't tell to its end. */
export interface OpenMessage {
  turn: PendingTurn
  /** It was written in a chat that the talk has come through. */
  isEarlier?: boolean
  step: MessageStep
  /** Why it was refused, or has failed. */
  errorCode?: string
  /** Somebody has just asked for it to be sent again. */
  isRepeating: boolean
  /** The server has only its reservation. */
  isAnnounced: boolean
  /** The server has said that it works on it. */
  isAcknowledged: boolean
  /** Somebody waits for the reply, and has begun nothing else since. */
  isForeground: boolean
  /** An earlier chat of the talk has answered it, which the history above doesn't tell yet. */
  isAnsweredAbove?: boolean
  /** As much of it as has arrived. */
  reply?: ChatDisplayMessage
}

const SENDING_LABEL = '发送中…'
const WAITING_LABEL = '已收到，等待回复'
const GATHERING_LABEL = '正在整理采访素材，完成后会自动继续'
const UNKNOWN_LABEL = '暂未获取最新回复状态'
const UNSENT_LABEL = '未发送，内容已保留'
const FAILURE_LABELS: Readonly<Record<string, string>> = {
  insufficient_available: '积分不足，内容已保留',
  creation_points_required: '积分不足，内容已保留',
  creation_chat_empty_reply: '暂时没有收到回复',
}

export const userRowId = (turn: PendingTurn): string => `u-${messageIdOf(turn)}`
export const replyRowId = ({ clientRequestId }: PendingTurn): string => `ai-${clientRequestId}`

/** A text that carries nothing but itself. */
export const isPlainText = (turn: Partial<PendingTurn>): boolean =>
  !turn.loopAnswer &&
  !turn.creationDiscussion &&
  !turn.creationDeliveryRef &&
  !turn.architectInvitationId &&
  !turn.nativeWritingRetryOf

/** A message as its record tells of it, before the server was asked. Nothing can be done about it yet. */
export const awaitedMessage = (turn: PendingTurn, openChatId: string): OpenMessage => ({
  turn,
  isEarlier: turn.chatId !== null && turn.chatId !== openChatId,
  step: 'asking',
  isRepeating: false,
  isAnnounced: false,
  isAcknowledged: false,
  isForeground: false,
})

/** Puts the open messages into the rows that the history has brought, each once and at its place. */
export const withOpenMessages = (history: Rows, messages: readonly OpenMessage[]): Rows =>
  [...messages].sort((one, other) => one.turn.createdAt - other.turn.createdAt).reduce(withMessage, history)

/** The row under which the history holds a message. */
export const findStored = (rows: Rows, turn: PendingTurn): ChatDisplayMessage | undefined =>
  rows.find(({ role, inputAttemptId }) => role === 'user' && inputAttemptId === attemptIdOf(turn))

/** The newest words that the history has in answer to a message. */
export const findAnswer = (rows: Rows, eventId: string | undefined): ChatDisplayMessage | undefined =>
  rows
    .filter(({ role, replyToUserMessageEventId }) => role === 'assistant' && replyToUserMessageEventId === eventId)
    .filter(({ content, seq }) => eventId !== undefined && seq !== undefined && content.trim() !== '')
    .at(-1)

function withMessage(rows: Rows, message: OpenMessage): Rows {
  const { turn, reply } = message
  const stored = findStored(rows, turn)
  const answer = findAnswer(rows, stored?.userMessageEventId)
  // The history tells the whole reply, while the stream may still be telling it once more.
  const isTold = answer !== undefined && (!reply?.content || (reply.seq ?? 0) <= (answer.seq ?? 0))
  const status = isTold ? undefined : rowStatusOf(message, stored !== undefined)
  const user = { ...(stored ?? localRow(turn)), id: userRowId(turn), status }
  const withUser = stored ? replaceRow(rows, stored, user) : insertAt(rows, placeOf(rows, message), [user])
  if (isTold) return replaceRow(withUser, answer, { ...answer, id: replyRowId(turn) })
  if (!reply) return withUser
  return insertAt(withUser, withUser.indexOf(answer ?? user) + 1, [reply])
}

/** As the history tells it: by another clock it would stand elsewhere among its words. */
export const saidAtMs = ({ createdAt }: Pick<PendingTurn, 'createdAt'>): number => serverTimeOf(createdAt)

const localRows = new WeakMap<PendingTurn, ChatDisplayMessage>()

function localRow(turn: PendingTurn): ChatDisplayMessage {
  const known = localRows.get(turn)
  if (known) return known
  const { text: content } = turn
  const isFirst = messageIdOf(turn) === turn.clientRequestId
  const row: ChatDisplayMessage = {
    id: userRowId(turn),
    role: 'user',
    content,
    timestamp: saidAtMs(turn),
    initialPlainText: isFirst && isPlainText(turn),
    ...markdownOf(content),
  }
  localRows.set(turn, row)
  return row
}

/** Before everything that was said later, on this phone or another. Numbers count within one chat. */
function placeOf(rows: Rows, { turn, isEarlier }: OpenMessage): number {
  const after = isEarlier ? 0 : turn.afterSeq
  const saidAt = saidAtMs(turn)
  const next = rows.findIndex(({ seq, timestamp }) => seq !== undefined && seq > after && timestamp > saidAt)
  return next < 0 ? rows.length : next
}

/** What the user's row says about a message. Nothing once it is answered, or while its reply is being written before one's eyes. */
export function rowStatusOf(message: OpenMessage, isStored: boolean): TurnStatus | undefined {
  const { turn, step, isRepeating, isAnsweredAbove } = message
  if (isAnsweredAbove) return undefined
  const requestId = turn.clientRequestId
  if (step === 'sending') {
    const isAgain = messageIdOf(turn) !== requestId
    return isStored ? undefined : { requestId, kind: 'sending', label: SENDING_LABEL, busy: isAgain }
  }
  const standing = standingOf(turn)
  if (step !== 'over' && standing === 'unsent') return { requestId, ...unsentStatus(message), busy: isRepeating }
  if (AT_REST.includes(step) && message.isAnnounced) {
    return { requestId, ...(isRetryBlocked(turn) ? unsentStatus(message) : ANNOUNCED), busy: isRepeating }
  }
  if (step === 'answering' && message.isForeground) return undefined
  const isKnown = isStored || standing === 'accepted' || Boolean(message.reply?.content.trim())
  return { requestId, busy: step === 'checking', ...openStatus(message, isKnown) }
}

type Described = Omit<TurnStatus, 'requestId' | 'busy'>

const ANNOUNCED: Described = {
  kind: 'failed',
  label: '未查到发送记录，内容已保留，可重新发送',
  errorCode: 'creation_input_not_dispatched',
  action: 'resend',
}

function unsentStatus({ turn, step, errorCode }: OpenMessage): Described {
  if (turn.inputScopeChanged) {
    return { kind: 'not-sent', label: '当前问题已变化，原文已保留，请按当前问题重新输入' }
  }
  if (isRetryBlocked(turn)) return { kind: 'not-sent', label: '这条内容尚未发送，原文已保留，请重新输入' }
  const label = FAILURE_LABELS[errorCode ?? ''] ?? UNSENT_LABEL
  return { kind: 'not-sent', label, ...(errorCode && { errorCode }), ...(step !== 'asking' && { action: 'resend' }) }
}

/** Nobody is asking at the moment. */
const AT_REST: readonly MessageStep[] = ['resting', 'paused', 'lost']
const MOVING: readonly MessageStep[] = ['answering', 'gathering', 'asking', 'checking', 'paused']
const OFFERS_RELOAD: readonly MessageStep[] = ['resting', 'checking', 'paused', 'lost']

function openStatus({ turn, step, errorCode, isAcknowledged }: OpenMessage, isKnown: boolean): Described {
  const isFailed = step === 'over'
  const { inputScopeChanged = false } = turn
  const isAnswered = !inputScopeChanged && (!errorCode || TURN_FAILURE_CODES.includes(errorCode))
  const code = errorCode ?? (inputScopeChanged ? 'creation_input_scope_changed' : undefined)
  return {
    kind: isFailed ? 'failed' : MOVING.includes(step) ? 'waiting' : 'unavailable',
    label: openLabel(step, { inputScopeChanged, errorCode, isKnown }),
    ...(!isKnown && !code && { unconfirmedSend: true }),
    ...(code && { errorCode: code }),
    ...(OFFERS_RELOAD.includes(step) && { action: 'reload' }),
    ...(isAnswered && (isKnown || isAcknowledged) && { replyMessageId: replyRowId(turn) }),
  }
}

interface Known {
  inputScopeChanged: boolean
  errorCode?: string
  isKnown: boolean
}

function openLabel(step: MessageStep, { inputScopeChanged, errorCode = '', isKnown }: Known): string {
  const isChecking = step === 'checking'
  if (step === 'over') return FAILURE_LABELS[errorCode] ?? '回复未完成，内容已保留'
  if (inputScopeChanged) {
    return isChecking ? '会话状态已变化，正在核对原请求…' : '会话状态已变化，内容已保留，请更新状态'
  }
  if (step === 'gathering') return GATHERING_LABEL
  if (step === 'answering') return WAITING_LABEL
  if (step === 'asking') return isKnown ? WAITING_LABEL : '正在确认回复状态'
  return isChecking ? '正在更新回复状态…' : UNKNOWN_LABEL
}
