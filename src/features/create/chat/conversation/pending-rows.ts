import type { ChatDisplayMessage } from '../messages/display-message'
import type { PendingTurn } from '../records/pending-turns'
import { indexAfter, insertAt, insertBehind, isUnsentRow, replaceRow, type Rows } from './rows'

/** A turn that the history may not hold yet, with what this page knows about it. */
export interface PlacedTurn {
  turn: PendingTurn
  /** Its reply is still awaited here. */
  isLive: boolean
  userMessageEventId?: string
  /** The place that the server has given to the message. */
  messageSeq?: number
  publicMessageSeq?: number
}

/** What the history says about a turn. */
export interface TurnInHistory {
  userMessageEventId?: string
  messageSeq?: number
  /** The reply is there already, up to this message. */
  replySeq?: number
}

/** Names the message over all attempts to send it. */
export const messageIdOf = ({ logicalMessageId, clientRequestId }: PendingTurn): string =>
  logicalMessageId ?? clientRequestId
export const userRowId = (turn: PendingTurn): string => `u-${messageIdOf(turn)}`
export const replyRowId = ({ clientRequestId }: PendingTurn): string => `ai-${clientRequestId}`
/** Names the attempt, as the server does. */
export const attemptIdOf = ({ inputTicket, clientRequestId }: PendingTurn): string =>
  inputTicket?.attemptId ?? clientRequestId

/** A turn that was learned from the server's list of inputs; only its text is known. */
export const isDiscoveredTurn = (turn: PendingTurn): boolean =>
  turn.afterSeq === 0 &&
  turn.inputTicket?.attemptId === turn.clientRequestId &&
  turn.streamAutoRead === undefined &&
  turn.streamPostAttempted === true

/**
 * Puts unfinished turns into rows that were built from the history, each once: whatever the history holds already stays,
 * and `previous` brings back what was shown of the rest.
 */
export function mergePendingTurns(
  history: Rows,
  previous: Rows,
  turns: readonly PlacedTurn[],
): { rows: Rows; found: ReadonlyMap<string, TurnInHistory> } {
  const found = new Map<string, TurnInHistory>()
  const first = history.find(({ seq }) => seq !== undefined)?.seq ?? 0
  const oldestFirst = turns
    // What was answered long ago stands on an older page.
    .filter(({ isLive, messageSeq, publicMessageSeq }) => isLive || (publicMessageSeq ?? messageSeq ?? first) >= first)
    .sort((one, other) => one.turn.createdAt - other.turn.createdAt)
  const rows = oldestFirst.reduce<Rows>((list, placed) => {
    const stored = list.find((row) => row.role === 'user' && row.inputAttemptId === attemptIdOf(placed.turn))
    const shown = previous.find(({ id }) => id === userRowId(placed.turn))
    const eventId = stored?.userMessageEventId ?? placed.userMessageEventId ?? shown?.userMessageEventId
    const withUser = stored
      ? replaceRow(list, stored, namedLikeShown(stored, shown, placed.turn))
      : withUserRow(list, placed, shown, eventId)
    const withReply = mergeReply(withUser, previous, placed, eventId)
    found.set(placed.turn.clientRequestId, {
      userMessageEventId: stored?.userMessageEventId,
      messageSeq: stored?.seq,
      replySeq: withReply.replySeq,
    })
    return withReply.rows
  }, history)
  return { rows, found }
}

/** The stored message takes the place of the one that was shown while it was sent. */
function namedLikeShown(
  stored: ChatDisplayMessage,
  shown: ChatDisplayMessage | undefined,
  turn: PendingTurn,
): ChatDisplayMessage {
  const { status } = shown ?? {}
  const isStillTrue = status && shown && !isUnsentRow(shown) && !status.unconfirmedSend && status.kind !== 'sending'
  return { ...stored, id: userRowId(turn), status: isStillTrue ? status : undefined }
}

function withUserRow(
  rows: Rows,
  { turn, messageSeq, publicMessageSeq }: PlacedTurn,
  shown: ChatDisplayMessage | undefined,
  eventId: string | undefined,
): Rows {
  const id = userRowId(turn)
  if (rows.some((row) => row.id === id || (eventId !== undefined && row.userMessageEventId === eventId))) return rows
  const row: ChatDisplayMessage = shown ?? {
    id,
    role: 'user',
    content: turn.text,
    timestamp: turn.createdAt,
    userMessageEventId: eventId,
    seq: messageSeq,
  }
  const knownPlace = publicMessageSeq ?? messageSeq ?? shown?.seq
  const after = knownPlace ?? (isDiscoveredTurn(turn) ? undefined : turn.afterSeq)
  return insertAt(rows, indexAfter(rows, after), [row])
}

/** The reply that has been shown so far goes on, unless the history holds more of it. */
function mergeReply(
  rows: Rows,
  previous: Rows,
  { turn, isLive }: PlacedTurn,
  eventId: string | undefined,
): { rows: Rows; replySeq?: number } {
  const shown = previous.find(({ id }) => id === replyRowId(turn))
  if (!shown) return { rows }
  const isReply = (row: ChatDisplayMessage): boolean =>
    row.role === 'assistant' && eventId !== undefined && row.replyToUserMessageEventId === eventId
  const isUserRow = (row: ChatDisplayMessage): boolean =>
    row.id === userRowId(turn) || (eventId !== undefined && row.userMessageEventId === eventId)

  if (!isLive) {
    const isSame = (row: ChatDisplayMessage): boolean =>
      row.role === 'assistant' && shown.seq !== undefined && row.seq === shown.seq
    // The same reply in the same row: nothing on the screen has to be built anew.
    const stored = rows.find(isSame)
    if (stored) return { rows: replaceRow(rows, stored, { ...stored, id: shown.id }) }
    const isThere = rows.some((row) => row.id === shown.id || isReply(row))
    return { rows: isThere ? rows : insertBehind(rows, isUserRow, [shown]) }
  }
  const stored = rows.filter((row) => isReply(row) && row.content.trim() && row.seq !== undefined).at(-1)
  if (stored?.seq !== undefined && (!shown.content || (shown.seq ?? Infinity) < stored.seq)) {
    const whole = { ...stored, id: shown.id, showThinking: false }
    return { rows: replaceRow(rows, stored, whole), replySeq: stored.seq }
  }
  const others = rows.filter((row) => row.id !== shown.id && !isReply(row))
  return { rows: insertBehind(others, isUserRow, [shown]) }
}
