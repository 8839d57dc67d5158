/*
 * Turns the status of a finished request into the result of its turn. A turn that began a story
 * gets an empty reply at once; for others the history is read and must show the turn's own message
 * with its answer. Null leaves the turn open, while a terminal chat error is thrown.
 */
import type { MessageRequest, TurnResult } from '../api/chat-records'
import { decodeCreationTask } from '../history/creation-task'
import type { PendingTurn } from '../records/pending-turns'
import { isTerminalChatError } from './chat-errors'
import type { ChatHistory } from './history'
import { attemptIdOf } from '../ledger/standing'

/** The answer to a turn that the server has finished, as the history holds it; null when it isn't there yet. */
export async function readCompletedReply(
  history: ChatHistory,
  turn: PendingTurn,
  { found, outcome, turnComplete, receipt, ...request }: MessageRequest,
): Promise<TurnResult | null> {
  if (!found || outcome !== 'succeeded' || !turnComplete || !turn.chatId) return null
  const seq = receipt?.publicMessageSeq ?? receipt?.messageSeq
  const creationTask = receipt?.creationTask ?? request.creationTask
  const foregroundChat = receipt?.foregroundChat ?? request.foregroundChat
  // Without a readable task, a `foregroundChat` alone counts as this turn's.
  const startRequestId = decodeCreationTask(creationTask)?.startRequestId ?? turn.clientRequestId
  // Only the message that has begun the story is answered by it.
  if ((creationTask || foregroundChat) && startRequestId === turn.clientRequestId) {
    // Never goes back: with `afterSeq` 10 and no seq, `lastSeq` is 10.
    return { ...receipt, creationTask, foregroundChat, reply: '', lastSeq: Math.max(turn.afterSeq, seq ?? 0) }
  }
  const eventId = receipt?.userMessageEventId?.trim()
  const isOfChat = !receipt?.sessionId || [receipt.sessionId, receipt.publicChatId].includes(turn.chatId)
  if (!eventId || seq === undefined || !isOfChat) return null

  const page = await history.readTurn(turn.chatId, eventId).catch((error: unknown) => {
    if (isTerminalChatError(error)) throw error
    return null
  })
  const message = page?.items.find((item) => item.role === 'user' && item.userMessageEventId === eventId)
  // An attempt id is compared only if the message has one.
  const isOwn = message?.seq === seq && (!message.inputAttemptId || message.inputAttemptId === attemptIdOf(turn))
  // With more pages to come, the last reply may still be missing.
  if (!page || page.hasMore || !isOwn) return null
  // For a question at 5 with replies 6, 7 (blank) and 8, this keeps 6 and 8; `reply` is the text
  // of 8.
  const replyItems = page.items
    .filter(({ role, replyToUserMessageEventId }) => role === 'assistant' && replyToUserMessageEventId === eventId)
    .filter((item) => item.seq > seq && item.text.trim())
    .sort((first, second) => first.seq - second.seq)
  const last = replyItems.at(-1)
  if (!last) return null
  const { text: reply, seq: lastSeq, readAloudRef } = last
  return { ...receipt, reply, replySeq: lastSeq, lastSeq, replyItems, readAloudRef }
}
