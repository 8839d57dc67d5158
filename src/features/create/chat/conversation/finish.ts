/*
 * Takes the result of a turn and carries it into the open chat, the message ledger and whoever
 * waits for the end. The result is first cut down to what this turn may claim, then checked for an
 * outcome and a matching message id; a failed check ends in outcomes.fail. Otherwise the rows go
 * into the shared state.history, the errand is closed, the message is forgotten and the listeners
 * are told, in that order. A turn out of the foreground, or one that was observed, also gets a
 * late report, which can be checked for being out of date when it is used.
 */
import { decodePointsShortfall } from '../../billing/points-shortfall'
import type { TurnResult } from '../api/chat-records'
import { decodeCreationTask } from '../history/creation-task'
import { decodeProposalRef } from '../history/proposal-ref'
import { turnHasOutcome } from '../history/turn-outcome'
import { forgetMessage } from '../ledger/message-ledger'
import { messageIdOf } from '../ledger/standing'
import { findStored, replyRowId, userRowId, withOpenMessages } from '../ledger/message-rows'
import { replyTextOf } from '../messages/assistant-replies'
import { bindCreationDeliveries } from '../messages/delivery-binding'
import { decodeMaterialCount } from '../messages/material-count'
import { patchRow } from '../messages/row-list'
import { findPendingDiscussion, type MessageIdentity } from '../records/pending-discussions'
import { runDetached } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import { applyChatState } from './chat-state'
import type { TellTurnEnd } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { ChatHistory } from './history'
import type { MessageIdentities } from './message-identity'
import { placeReply, placeTurn, type ReplyChanges } from './reply-rows'
import type { ConversationCore } from './state'
import { decideStoryCards } from './story-cards'
import { finishedSteps } from './tool-steps'
import type { Errand, Errands } from './errands'
import type { MessageOutcomes } from './outcomes'

interface FinishParts {
  errands: Errands
  outcomes: MessageOutcomes
  target: ChatTarget
  history: ChatHistory
  task: ConversationTask
  identities: MessageIdentities
  tellTurnEnd: TellTurnEnd
}

export type FinishTurn = ReturnType<typeof createTurnFinish>

/** Puts the end of a turn into the chat, from its stream or from the observation. */
export function createTurnFinish(core: ConversationCore, parts: FinishParts) {
  const { state, options } = core
  const { errands, outcomes, target, history, task, identities } = parts
  const reportRecovery = createLateReport(core, errands, history)

  return function finishTurn(errand: Errand, received: TurnResult, isLive = true): void {
    const { turn, owner } = errand
    const { chatId, clientRequestId } = turn
    // An errand that is no longer open, or a turn without a chat, is passed over silently, so an
    // end that comes too late changes nothing.
    if (!errands.isOpen(errand) || chatId === null) return
    // Read before the errand is taken and detached below, so that the later steps judge by where
    // the turn stood when its end arrived.
    const isForeground = errands.isForeground(errand)
    const isInOpenChat = errands.isInOpenChat(errand)
    const wasObserved = errand.observation !== undefined
    // Comes before the outcome check, so that story work started by another turn can't count as an
    // outcome of this one.
    const result = ownResult(received, chatId, clientRequestId)
    if (!turnHasOutcome(result)) return outcomes.fail(errand, 'creation_chat_empty_reply')
    if (isInOpenChat) applyChatState(state, result)
    task.apply(result, { chatId, requestId: clientRequestId, live: isForeground && isLive })
    // state.history holds the rows of the open chat only, so a turn of another chat has nothing to
    // compare with.
    const stored = isInOpenChat ? findStored(state.history, turn) : undefined
    const identity = identityOf(result, stored?.userMessageEventId)
    // A result without an id borrows the stored one and passes. With 'a' stored, a blank id gives
    // 'a', while 'b' fails the turn before a row is placed.
    if (stored && identity && stored.userMessageEventId !== identity.userMessageEventId) return outcomes.fail(errand)

    if (isInOpenChat) place(errand, result, identity, isForeground)
    else if (core.isInTalk(chatId)) showBelow(errand, result)
    errand.receipt = result
    errands.take(errand, 'over')
    outcomes.release(errand)
    // Rises for a turn outside the open chat as well, though no row changes here then.
    state.historyRevision += 1
    // For the open chat, place has already put the message into state.history by now.
    forgetMessage(owner, turn)
    if (identity) identities.tell(errand, identity, { result, isForeground, isLive })
    parts.tellTurnEnd({ messageId: messageIdOf(turn), medium: 'text', chatId, outcome: 'answered', result })
    if (isForeground) tellForeground(errand, result, isLive)
    // An observed turn in the foreground gets both: tellForeground for the sound, and this report
    // for the questions that placeWords leaves out.
    if (!isForeground || wasObserved) reportRecovery(errand, result)
    errands.detach(errand)
    if (isInOpenChat) task.follow(result)
  }

  /** An earlier chat has answered. Until the history above tells it, the reply stands with its message. */
  function showBelow(errand: Errand, result: TurnResult): void {
    errand.isAnsweredAbove = true
    errands.showReply(errand, hasWords(result) ? { content: replyTextOf(result), showThinking: false } : undefined)
  }

  /** The message and its reply are a part of the history from now on. */
  function place(
    errand: Errand,
    result: TurnResult,
    identity: MessageIdentity | undefined,
    isForeground: boolean,
  ): void {
    const { turn } = errand
    const isTold = hasWords(result)
    errands.showReply(errand, isTold ? {} : undefined)
    target.advancePointer(result.lastSeq)
    const seq = result.publicMessageSeq ?? result.messageSeq
    // The seq and the event id are patched in only when known, so the row keeps what it has
    // otherwise. The status is named with undefined to clear it.
    const changes = { ...(seq !== undefined && { seq }), ...(identity && pickEventId(identity)), status: undefined }
    // The message may not be in the history yet, so its row is merged in first; the patch needs a
    // row to find.
    const rows = patchRow(withOpenMessages(state.history, [{ ...errand, isForeground }]), userRowId(turn), changes)
    // Moving the turn to its place needs both the seq and the event id. Without one of them the
    // rows stay in their present order.
    const isPlaced = seq !== undefined && identity !== undefined
    state.history = isPlaced
      ? placeTurn(rows, userRowId(turn), identity.userMessageEventId, replyRowId(turn), seq)
      : rows
    if (isTold) placeWords(errand, result, identity, isForeground)
  }

  function placeWords(
    errand: Errand,
    result: TurnResult,
    identity: MessageIdentity | undefined,
    isForeground: boolean,
  ): void {
    const changes = replyChanges(errand, result, identity)
    const reply = placeReply(state.history, replyRowId(errand.turn), changes, (item) => history.toRows([item]))
    // Works on the whole list, so it has to wait until the reply is among the rows.
    state.history = bindCreationDeliveries(reply.rows)
    // What a late end tells of the questions is judged in its report.
    if (isForeground && !errand.observation && result.creationDeliveryState) {
      // finishTurn has already turned away a null chat; the fallback only satisfies the type.
      history.noteDeliveries(errand.turn.chatId ?? '', result.creationDeliveryState)
    }
    if (!isForeground || !result.storyCards) return
    // The token and the extra cards are reset before projectCards runs, so it works from the new
    // reply's state.
    state.storyCardToken += 1
    state.extraCards = []
    history.projectCards()
  }

  // Optional fields are spread in only when the result has them, so that a missing one doesn't
  // overwrite the row with undefined.
  function replyChanges(errand: Errand, result: TurnResult, identity: MessageIdentity | undefined): ReplyChanges {
    const content = replyTextOf(result)
    const { creationDeliveryState, creationAnswerState, readAloudRef, replyItems } = result
    // True when the reply itself is blank but replyTextOf still found words elsewhere in the
    // result.
    const isNotice = !result.reply.trim() && content.trim() !== ''
    const materialCount = decodeMaterialCount(result.materialCount)
    const proposal = decodeProposalRef(result.nativeWritingProposalRef)
    return {
      content,
      seq: result.replySeq,
      replyItems,
      ...(readAloudRef && { readAloudRef }),
      ...(identity && { replyToUserMessageEventId: identity.userMessageEventId }),
      ...(materialCount && { materialCount }),
      ...(result.storyCards && { storyCards: [...decideStoryCards(result.storyCards, result.storyCardDecision)] }),
      ...(creationDeliveryState && { creationDeliveryState }),
      ...(creationAnswerState && { creationAnswerState }),
      ...(isNotice && { creationAnswerNoticeRequestId: errand.turn.clientRequestId }),
      ...(proposal && { nativeWritingProposalRef: proposal }),
      showThinking: false,
      streamSteps: finishedSteps(errand.reply?.streamSteps),
      stepsCollapsed: true,
      metadata: {
        billingOperationId: result.billingOperationId ?? null,
        billingState: result.billingState ?? 'pending',
      },
    }
  }

  function tellForeground(errand: Errand, result: TurnResult, isLive: boolean): void {
    outcomes.stopAwaiting(errand)
    if (errand.autoRead.autoRead) runDetached(() => expectSound(result, errand.autoRead.generation))
    // Only a live end settles the errand's callback; the sound above is expected for a late
    // foreground end, too.
    if (isLive && errand.onSettled) runDetached(errand.onSettled)
  }

  // Chooses what is to be read aloud. Reply items win, by the last one's seq: items 4 and 5 expect
  // message 5. Without items it is the result's own reference, then replySeq, then the turn at
  // lastSeq.
  function expectSound(result: TurnResult, generation: number): void {
    const { replyItems, readAloudRef, replySeq, lastSeq } = result
    const seq = replyItems ? replyItems.at(-1)?.seq : replySeq
    // An empty item list still counts as items: it has no last seq, so nothing is expected, even
    // if the reply has text.
    if (replyItems ? seq === undefined : !result.reply.trim()) return
    const ref = !replyItems && (readAloudRef?.kind === 'message' || readAloudRef?.kind === 'turn') ? readAloudRef : null
    if (ref?.kind === 'turn') options.autoRead?.expectTurn(ref.seq, generation)
    else if (ref) options.autoRead?.expectRef(ref, generation)
    else if (seq !== undefined) options.autoRead?.expectRef({ kind: 'message', seq }, generation)
    else if (lastSeq !== undefined) options.autoRead?.expectTurn(lastSeq, generation)
  }
}

/** Tells the page, once, that a turn has ended out of sight. */
function createLateReport(core: ConversationCore, errands: Errands, history: ChatHistory) {
  const { state, options } = core

  return (errand: Errand, { creationDeliveryState }: TurnResult): void => {
    const { chatId, clientRequestId: chatClientRequestId } = errand.turn
    if (chatId === null) return
    // Captured now, before the detached calls, so that isCurrent later compares with the moment
    // the turn ended. New input also makes it false, through the token.
    const isUnchanged = core.capture('owner', 'chat', 'restoreVersion')
    const isCurrent = (): boolean => isUnchanged() && errand.observationToken === state.inputToken
    const creationStoryId = findPendingDiscussion(errand.owner, chatClientRequestId)?.storyId
    if (errands.isInOpenChat(errand)) {
      // A late end tells what was asked when it came about, which may be over. Only the server knows what is asked now.
      const isKnown = state.creationDeliveryRestore?.status !== 'unknown'
      // With no restore at all the status is undefined, which counts as known.
      if (creationDeliveryState && isKnown) history.noteDeliveries(chatId, creationDeliveryState)
      else runDetached(() => history.refreshDeliveries(chatId, isCurrent))
    }
    runDetached(() => options.onRecoverySettled?.({ chatClientRequestId, chatId, creationStoryId, isCurrent }))
  }
}

/** What the result says about the work on a story counts only when this very turn has started it. */
function ownResult(result: TurnResult, chatId: string, clientRequestId: string): TurnResult {
  if (result.creationTask === undefined || result.creationTask === null) return result
  const started = decodeCreationTask(result.creationTask)
  // Both the chat and the request must match. A task started by request 'r1' is dropped from the
  // result of 'r2', and so is one that can't be decoded; foregroundChat goes with it.
  if (started?.publicChatId === chatId && started.startRequestId === clientRequestId) return result
  const { creationTask: _creationTask, foregroundChat: _foregroundChat, ...rest } = result
  return rest
}

/** A turn may only lead to another chat, or say that points are missing. */
function hasWords(result: TurnResult): boolean {
  const { creationTask, foregroundChat, billingRequired, ...rest } = result
  const isSignal = decodeCreationTask(creationTask) ?? foregroundChat ?? decodePointsShortfall(billingRequired)
  // A signal alone has no words. With one present, the remaining fields must hold an outcome of
  // their own; without one, the check in finishTurn has already been passed.
  return !isSignal || turnHasOutcome(rest)
}

function identityOf({ messageSeq, ...result }: TurnResult, storedId: string | undefined): MessageIdentity | undefined {
  // A blank id falls back to the stored one as well, hence || and not ??.
  const userMessageEventId = result.userMessageEventId?.trim() || storedId
  return userMessageEventId ? { userMessageEventId, ...(messageSeq !== undefined && { messageSeq }) } : undefined
}

/**
 * Leaves messageSeq out, as the row gets its position through seq.
 */
const pickEventId = ({ userMessageEventId }: MessageIdentity) => ({ userMessageEventId })
