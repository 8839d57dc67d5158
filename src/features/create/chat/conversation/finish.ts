import { decodePointsShortfall } from '../../billing/points-shortfall'
import type { TurnResult } from '../api/chat-records'
import { decodeCreationTask } from '../history/creation-task'
import { decodeProposalRef } from '../history/proposal-ref'
import { turnHasOutcome } from '../history/turn-outcome'
import { replyTextOf } from '../messages/assistant-replies'
import { bindCreationDeliveries } from '../messages/delivery-binding'
import { decodeMaterialCount } from '../messages/material-count'
import type { MessageIdentity } from '../records/pending-discussions'
import { runDetached } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import { applyChatState } from './chat-state'
import type { ConversationTask } from './creation-task'
import type { ChatHistory } from './history'
import type { MessageIdentities } from './message-identity'
import { replyRowId, userRowId } from './pending-rows'
import { placeReply, placeTurn, type ReplyChanges } from './reply-rows'
import { patchRow } from './rows'
import type { ConversationCore } from './state'
import { decideStoryCards } from './story-cards'
import { finishedSteps } from './tool-steps'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnRows } from './turn-rows'
import type { TellTurnEnd } from './turn-ends'
import { messageIdOf } from './pending-rows'
import type { ConversationTurns } from './turns'

interface FinishParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  target: ChatTarget
  history: ChatHistory
  task: ConversationTask
  identities: MessageIdentities
  reportRecovery(entry: TurnEntry, result: TurnResult): void
  tellTurnEnd: TellTurnEnd
}

export type FinishTurn = ReturnType<typeof createTurnFinish>

/** Puts the end of a turn into the chat, whichever way it was learned. */
export function createTurnFinish(core: ConversationCore, parts: FinishParts) {
  const { state, options } = core
  const { entries, rows, turns, target, history, task, identities } = parts

  return function finishTurn(entry: TurnEntry, received: TurnResult, isLive = true): void {
    const { chatId, clientRequestId } = entry.turn
    if (!entries.isOpen(entry) || chatId === null) return
    const isForeground = entries.isForeground(entry)
    const isInOpenChat = entries.isInOpenChat(entry)
    const wasObserved = entry.observation !== undefined
    const result = ownResult(received, chatId, clientRequestId)
    if (!turnHasOutcome(result)) return turns.fail(entry, 'creation_chat_empty_reply')
    if (isInOpenChat) applyChatState(state, result)
    task.apply(result, { chatId, requestId: clientRequestId, live: isForeground && isLive })
    const isOfOther = entry.userMessageEventId && result.userMessageEventId
    if (isOfOther && entry.userMessageEventId !== result.userMessageEventId) return turns.fail(entry)

    turns.finish(entry, result)
    const identity = identityOf(entry, result)
    placeUserRow(entry, result, identity)
    if (identity) identities.tell(entry, identity, { result, isForeground, isLive })
    if (isInOpenChat) {
      target.advancePointer(result.lastSeq)
      if (hasWords(result)) showReply(entry, result, identity, isForeground)
      else rows.removeReply(entry)
    }
    parts.tellTurnEnd({ messageId: messageIdOf(entry.turn), medium: 'text', chatId, outcome: 'answered', result })
    if (isForeground) tellForeground(entry, result, isLive)
    if (!isForeground || wasObserved) parts.reportRecovery(entry, result)
    entries.detach(entry)
    if (isInOpenChat) task.follow(result, entry)
  }

  function placeUserRow({ turn }: TurnEntry, result: TurnResult, identity: MessageIdentity | undefined): void {
    const id = userRowId(turn)
    const seq = result.publicMessageSeq ?? result.messageSeq
    const changes = { ...(seq !== undefined && { seq }), ...(identity && pickEventId(identity)), status: undefined }
    state.messages = patchRow(state.messages, id, changes)
    if (seq === undefined || !identity) return
    state.messages = placeTurn(state.messages, id, identity.userMessageEventId, replyRowId(turn), seq)
  }

  function showReply(
    entry: TurnEntry,
    result: TurnResult,
    identity: MessageIdentity | undefined,
    isForeground: boolean,
  ): void {
    rows.addReply(entry)
    const changes = replyChanges(entry, result, identity)
    if (isForeground && result.creationDeliveryState) {
      history.noteDeliveries(entry.turn.chatId ?? '', result.creationDeliveryState)
    }
    const replyId = replyRowId(entry.turn)
    const reply = placeReply(state.messages, replyId, changes, (item) => history.toRows([item]))
    state.messages = bindCreationDeliveries(reply.rows)
    if (!isForeground || !result.storyCards) return
    state.storyCardToken += 1
    state.extraCards = []
    history.projectCards()
  }

  function replyChanges(entry: TurnEntry, result: TurnResult, identity: MessageIdentity | undefined): ReplyChanges {
    const content = replyTextOf(result)
    const { creationDeliveryState, creationAnswerState, readAloudRef, replyItems } = result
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
      ...(isNotice && { creationAnswerNoticeRequestId: entry.turn.clientRequestId }),
      ...(proposal && { nativeWritingProposalRef: proposal }),
      showThinking: false,
      streamSteps: finishedSteps(rows.replyRowOf(entry)?.streamSteps),
      stepsCollapsed: true,
      metadata: {
        billingOperationId: result.billingOperationId ?? null,
        billingState: result.billingState ?? 'pending',
      },
    }
  }

  function tellForeground(entry: TurnEntry, result: TurnResult, isLive: boolean): void {
    turns.clearAwaited(entry)
    if (entry.autoRead.autoRead) runDetached(() => expectSound(result, entry.autoRead.generation))
    if (isLive && entry.onSettled) runDetached(entry.onSettled)
  }

  function expectSound(result: TurnResult, generation: number): void {
    const { replyItems, readAloudRef, replySeq, lastSeq } = result
    const seq = replyItems ? replyItems.at(-1)?.seq : replySeq
    if (replyItems ? seq === undefined : !result.reply.trim()) return
    const ref = !replyItems && (readAloudRef?.kind === 'message' || readAloudRef?.kind === 'turn') ? readAloudRef : null
    if (ref?.kind === 'turn') options.autoRead?.expectTurn(ref.seq, generation)
    else if (ref) options.autoRead?.expectRef(ref, generation)
    else if (seq !== undefined) options.autoRead?.expectRef({ kind: 'message', seq }, generation)
    else if (lastSeq !== undefined) options.autoRead?.expectTurn(lastSeq, generation)
  }
}

/** What the result says about the work on a story counts only when this very turn has started it. */
function ownResult(result: TurnResult, chatId: string, clientRequestId: string): TurnResult {
  if (result.creationTask === undefined || result.creationTask === null) return result
  const started = decodeCreationTask(result.creationTask)
  if (started?.publicChatId === chatId && started.startRequestId === clientRequestId) return result
  const { creationTask: _creationTask, foregroundChat: _foregroundChat, ...rest } = result
  return rest
}

/** A turn may only lead to another chat, or say that points are missing. */
function hasWords(result: TurnResult): boolean {
  const { creationTask, foregroundChat, billingRequired, ...rest } = result
  const isSignal = decodeCreationTask(creationTask) ?? foregroundChat ?? decodePointsShortfall(billingRequired)
  return !isSignal || turnHasOutcome(rest)
}

function identityOf(entry: TurnEntry, result: TurnResult): MessageIdentity | undefined {
  const userMessageEventId = result.userMessageEventId?.trim() || entry.userMessageEventId
  if (!userMessageEventId) return undefined
  return { userMessageEventId, ...(result.messageSeq !== undefined && { messageSeq: result.messageSeq }) }
}

const pickEventId = ({ userMessageEventId }: MessageIdentity) => ({ userMessageEventId })
