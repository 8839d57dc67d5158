import type { TurnStatus } from '../messages/display-message'
import type { PendingTurn } from '../records/pending-turns'

/** What is known about a turn that isn't answered yet. */
export interface TurnFacts {
  turn: PendingTurn
  replyRowId: string
  /** A part of the reply is on the screen. */
  hasReply: boolean
  /** The message has been found in the history. */
  isStored: boolean
  /** The server has said that it works on it. */
  isAcknowledged: boolean
  /** The server holds only the reservation, which can be taken back. */
  isOnlyReserved: boolean
}

/** What is being done about it. */
export interface TurnProgress {
  errorCode?: string
  /** The user may ask for its state. */
  canReload?: boolean
  /** The user has just asked. */
  isChecking?: boolean
  isPaused?: boolean
  isObserving?: boolean
}

export const SENDING_LABEL = '发送中…'
export const WAITING_LABEL = '已收到，等待回复'
export const WAITING_FOR_MATERIALS_LABEL = '正在整理采访素材，完成后会自动继续'

const UNKNOWN_LABEL = '暂未获取最新回复状态'
const FAILURE_LABELS: Readonly<Record<string, string>> = {
  insufficient_available: '积分不足，内容已保留',
  creation_chat_empty_reply: '暂时没有收到回复',
}
/** The reply was begun, so its row can still say what went wrong. */
const REPLY_FAILURES = ['creation_chat_turn_failed', 'creation_chat_empty_reply']

/** What the user's row says about a turn that isn't answered yet. */
export function turnStatusOf(facts: TurnFacts, progress: TurnProgress): TurnStatus {
  const status = facts.turn.state === 'not_sent' ? unsentStatus(facts.turn, progress) : openStatus(facts, progress)
  return { requestId: facts.turn.clientRequestId, busy: progress.isChecking === true, ...status }
}

function unsentStatus(turn: PendingTurn, { errorCode }: TurnProgress): Omit<TurnStatus, 'requestId'> {
  if (turn.inputScopeChanged) {
    return { kind: 'not-sent', label: '当前问题已变化，原文已保留，请按当前问题重新输入' }
  }
  if (turn.retryBlockedReason) return { kind: 'not-sent', label: '这条内容尚未发送，原文已保留，请重新输入' }
  const label = FAILURE_LABELS[errorCode ?? ''] ?? '未发送，内容已保留'
  return { kind: 'not-sent', label, ...(errorCode && { errorCode }), action: 'resend' }
}

function openStatus(facts: TurnFacts, progress: TurnProgress): Omit<TurnStatus, 'requestId'> {
  const { turn, isOnlyReserved, hasReply, isStored, isAcknowledged } = facts
  if (isOnlyReserved) {
    return {
      kind: 'failed',
      label: '未查到发送记录，内容已保留，可重新发送',
      errorCode: 'creation_input_not_dispatched',
      action: 'resend',
      busy: false,
    }
  }
  const { inputScopeChanged = false, streamPostAccepted = false } = turn
  const { errorCode, canReload } = progress
  const isKnownToServer = streamPostAccepted || isStored || hasReply
  const isAnswered = !inputScopeChanged && (!errorCode || REPLY_FAILURES.includes(errorCode))
  return {
    kind: openKind(progress),
    label: openLabel(turn, progress),
    ...(!isKnownToServer && !inputScopeChanged && !errorCode && { unconfirmedSend: true }),
    ...(errorCode && { errorCode }),
    ...(!errorCode && inputScopeChanged && { errorCode: 'creation_input_scope_changed' }),
    ...(canReload && { action: 'reload' }),
    ...(isAnswered && (isKnownToServer || isAcknowledged) && { replyMessageId: facts.replyRowId }),
  }
}

function openKind({ errorCode, isPaused, isChecking, isObserving }: TurnProgress): TurnStatus['kind'] {
  if (errorCode) return 'failed'
  return isPaused || isChecking || isObserving ? 'waiting' : 'unavailable'
}

function openLabel(turn: PendingTurn, { errorCode, isChecking, isObserving }: TurnProgress): string {
  if (turn.inputScopeChanged && !errorCode) {
    return isChecking ? '会话状态已变化，正在核对原请求…' : '会话状态已变化，内容已保留，请更新状态'
  }
  if (isObserving) return turn.streamPostAccepted ? WAITING_LABEL : '正在确认回复状态'
  if (isChecking) return '正在更新回复状态…'
  if (errorCode) return FAILURE_LABELS[errorCode] ?? '回复未完成，内容已保留'
  return UNKNOWN_LABEL
}
