import { ageMs } from '@/platform/clock'
import type { ChatMessagePage } from '../api/chat-records'
import {
  findPendingTurn,
  isDraftDiscarded,
  listPendingTurns,
  removePendingTurn,
  savePendingTurn,
  type PendingTurn,
} from '../records/pending-turns'
import { messageIdOf, standingOf, turnAt, type Standing } from './standing'

// The only writer of the records of typed messages. There is one for each message, over all attempts to send it.

const FORGOTTEN_AFTER_MS = 7 * 86_400_000
const FURTHEST_FIRST: readonly Standing[] = ['accepted', 'posted', 'unsent']

const isSameMessage = (one: PendingTurn, other: PendingTurn): boolean => messageIdOf(one) === messageIdOf(other)
const rankOf = (turn: PendingTurn): number => FURTHEST_FIRST.indexOf(standingOf(turn))

/**
 * The messages that aren't over, the newest first. Earlier versions kept a record for each attempt: the furthest one counts.
 * They also gave words back to the composer, and marked their records. Those are never shown, and go after a week.
 */
export function openMessages(owner: string): PendingTurn[] {
  const turns = listPendingTurns(owner)
  const furthest = [...turns].sort((one, other) => rankOf(one) - rankOf(other))
  return turns.filter((turn) => {
    const isOld = turn.isReturned === true && ageMs(turn.createdAt) > FORGOTTEN_AFTER_MS
    const counts = furthest.find((one) => isSameMessage(one, turn)) === turn
    if (isOld || !counts) removePendingTurn(owner, turn.clientRequestId)
    return counts && !turn.isReturned
  })
}

/** Whether the phone has anything to do with a message, also when its words are in the composer again. */
export const isKnownMessage = (owner: string, chatId: string, messageId: string): boolean =>
  isDraftDiscarded(owner, chatId, messageId) || listPendingTurns(owner).some((turn) => messageIdOf(turn) === messageId)

export const findMessage = (owner: string, clientRequestId: string): PendingTurn | null =>
  findPendingTurn(owner, clientRequestId)

/** Gives the record as it is kept from now on. A phone that is full keeps it in memory, and writes it later. */
export function writeMessage(owner: string, turn: PendingTurn): PendingTurn {
  if (!savePendingTurn(owner, turn)) throw new Error('chat_journal_invalid')
  return turn
}

/** Notes how far a message has come, before anything follows from it. */
export const moveMessage = (
  owner: string,
  turn: PendingTurn,
  to: 'unsent' | 'posted' | 'accepted',
  changes: Partial<PendingTurn> = {},
): PendingTurn => writeMessage(owner, { ...turnAt(turn, to), ...changes })

/** For another attempt, or another chat: no record may change what it stands for, so it is written anew. */
export function replaceMessage(owner: string, before: PendingTurn, next: PendingTurn): PendingTurn {
  const isRenamed = before.clientRequestId !== next.clientRequestId
  // The words must be written down under their new name before the old one goes.
  if (isRenamed) writeMessage(owner, next)
  removePendingTurn(owner, before.clientRequestId)
  return isRenamed ? next : writeMessage(owner, next)
}

export const forgetMessage = (owner: string, { clientRequestId }: Pick<PendingTurn, 'clientRequestId'>): void =>
  removePendingTurn(owner, clientRequestId)

/** The same message under the attempt that the server knows. */
export const underAttempt = (turn: PendingTurn, chatId: string, attemptId: string): PendingTurn => ({
  ...turn,
  chatId,
  clientRequestId: attemptId,
  logicalMessageId: messageIdOf(turn),
  state: undefined,
  serverUnexecuted: undefined,
  inputScopeChanged: undefined,
  retryBlockedReason: undefined,
  streamPath: undefined,
  streamRequestSnapshot: undefined,
  streamPostAccepted: undefined,
  streamPostAttempted: true,
  inputTicket: { attemptId },
})

/** A message that waits for the interview's material, and that this phone may never have heard of. */
export function notePendingRequest(
  owner: string,
  chatId: string,
  { pendingAssetRequest, items }: ChatMessagePage,
): void {
  const { status, clientRequestId, text, afterSeq = -1, createdAt = '' } = pendingAssetRequest ?? {}
  const timestamp = Date.parse(createdAt)
  if (status !== 'waiting_materials' || !clientRequestId || !text || afterSeq < 0 || !timestamp) return
  const isStored = items.some((item) => item.role === 'user' && item.inputAttemptId === clientRequestId)
  if (isStored || findMessage(owner, clientRequestId)) return
  const turn = { chatId, clientRequestId, text, afterSeq, createdAt: timestamp }
  savePendingTurn(owner, turnAt({ ...turn, streamPostAttempted: false }, 'accepted'))
}
