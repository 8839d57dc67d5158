import { showScopedToast } from '@/components/toast/scoped-toast'
import { findPendingDiscussion } from '../records/pending-discussions'
import { findPendingLoopAnswer } from '../records/pending-loop-answers'
import { findPendingTurn, type PendingTurn } from '../records/pending-turns'
import type { ConversationOperations, ResendReference, SendOptions } from './conversation-types'
import type { InputDiscovery } from './input-discovery'
import type { TurnJournal } from './journal'
import type { ObserveTurn } from './observe'
import { userRowId } from './pending-rows'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import { isBlocked, type TurnIntents } from './turn-intents'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

interface ResendParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  journal: TurnJournal
  intents: TurnIntents
  discover: InputDiscovery
  observeTurn: ObserveTurn
  send: ConversationOperations['send']
}

type ResendOperations = Pick<ConversationOperations, 'retryPendingTurn' | 'resendPendingTurn' | 'checkOutgoingText'>

/** What a tap on a text does that has no answer: ask again what became of it, or send it again. */
export function createTurnResending(core: ConversationCore, parts: ResendParts): ResendOperations {
  const { state, options, requests } = core
  const { delivery } = options
  const { entries, rows, turns, intents } = parts

  const openEntry = (clientRequestId?: string): TurnEntry | undefined =>
    entries.all().find((entry) => {
      const isMeant = clientRequestId === undefined || entry.turn.clientRequestId === clientRequestId
      return isMeant && entries.isOpen(entry) && entries.isInOpenChat(entry)
    })

  function retry(clientRequestId?: string): void {
    const turn = findPendingTurn(state.owner, clientRequestId)
    const entry = openEntry(clientRequestId) ?? (turn && parts.journal.enter(turn))
    if (entry) void parts.observeTurn(entry, { isInteractive: true })
  }

  function setBusy({ clientRequestId, ...turn }: PendingTurn, busy: boolean): void {
    const id = userRowId({ clientRequestId, ...turn })
    const { status } = rows.rowOf(id) ?? {}
    if (status?.requestId === clientRequestId) rows.setStatusOf(id, { ...status, busy })
  }

  function mayResend(turn: PendingTurn, reserved: TurnEntry | undefined, reference?: ResendReference): boolean {
    const { clientRequestId, chatId } = turn
    if (isBlocked(turn) || !intents.isHere(turn) || (turn.state !== 'not_sent' && !reserved)) return false
    if (!reference) return true
    const { kind, ownerId, requestId } = reference
    return kind === 'turn' && ownerId === state.owner && reference.chatId === chatId && requestId === clientRequestId
  }

  /** The server gives the reservation up, so a post that is still on its way can't arrive any more. */
  async function fence(turn: PendingTurn, entry: TurnEntry, isUnchanged: () => boolean): Promise<void> {
    const { chatId, clientRequestId: attemptId } = turn
    if (!delivery.cancelReservedInput || chatId === null) return
    const cancelled = await delivery.cancelReservedInput({ chatId, attemptId })
    if (!isUnchanged()) return
    const isFenced =
      cancelled.chatId === chatId && cancelled.attemptId === attemptId && cancelled.state === 'superseded'
    if (!isFenced) throw new Error('resend_not_fenced')
    turns.markFenced(entry)
  }

  async function sendAgain(
    turn: PendingTurn,
    reserved: TurnEntry | undefined,
    isUnchanged: () => boolean,
    confirmRendered?: (chatId: string, deliveryId: string) => Promise<boolean>,
  ): Promise<boolean> {
    const { clientRequestId, creationDeliveryRef } = turn
    if (reserved) await fence(turn, reserved, isUnchanged)
    if (!isUnchanged()) return false
    if (turn.chatId !== null && delivery.fetchInputIntents) {
      const isComplete = await parts.discover(turn.chatId)
      if (!isUnchanged()) return false
      if (!isComplete) throw new Error('resend_state_unavailable')
    }
    // The server may have known the message after all; then it is no longer ours to send.
    if (!intents.mayRetire(clientRequestId)) return false
    if (creationDeliveryRef) {
      const isRendered = turn.chatId !== null && (await confirmRendered?.(turn.chatId, creationDeliveryRef.deliveryId))
      if (!isUnchanged()) return false
      if (!isRendered) throw new Error('resend_delivery_unconfirmed')
    }
    return parts.send(turn.text, {
      logicalMessageId: turn.logicalMessageId ?? clientRequestId,
      retiredRequestId: clientRequestId,
      creationDeliveryRef,
      nativeWritingRetryOf: turn.nativeWritingRetryOf,
      architectInvitationId: turn.architectInvitationId,
      ...purposeOf(state.owner, turn),
    })
  }

  return {
    retryPendingTurn: retry,
    async resendPendingTurn(clientRequestId, confirmRendered, reference) {
      const turn = findPendingTurn(state.owner, clientRequestId)
      const entry = entries.get(clientRequestId)
      const reserved = entry?.isOnlyReserved && entries.isOpen(entry) ? entry : undefined
      if (!turn || !mayResend(turn, reserved, reference)) return false
      const isUnchanged = core.capture('owner', 'chat', 'inputToken', 'interruptEpoch')
      const isStillHere = core.capture('owner', 'chat', 'interruptEpoch')
      const key = JSON.stringify(['text-resend', state.owner, turn.chatId, clientRequestId])
      setBusy(turn, true)
      try {
        const resend = (): Promise<boolean> => sendAgain(turn, reserved, isUnchanged, confirmRendered)
        return await requests.run(key, resend, { scope: 'chat-resend', interactive: true })
      } catch {
        if (isUnchanged()) showScopedToast('暂时没连上，请稍后重试', isUnchanged)
        if (reserved && entries.isOpen(reserved)) {
          reserved.isOnlyReserved = false
          if (isUnchanged()) retry(clientRequestId)
        }
        return false
      } finally {
        if (isStillHere()) setBusy(turn, false)
      }
    },
    async checkOutgoingText(clientRequestId, resend) {
      const entry = openEntry(clientRequestId)
      const status = entry && rows.rowOf(userRowId(entry.turn))?.status
      if (!entry || !status?.unconfirmedSend || status.busy || status.action !== 'reload') return
      const isUnchanged = core.capture('owner', 'chat', 'inputToken', 'interruptEpoch')
      await parts.observeTurn(entry, { isInteractive: true })
      const isUnsent = entry.turn.state === 'not_sent' || entry.isOnlyReserved
      if (isUnchanged() && isUnsent && !isBlocked(entry.turn)) await resend(clientRequestId)
    },
  }
}

/** What the text answers or discusses. It must still be open, and the same. */
function purposeOf(owner: string, turn: PendingTurn): Pick<SendOptions, 'loopAnswer' | 'creationDiscussion'> {
  const { clientRequestId, text, chatId, loopAnswer, creationDiscussion } = turn
  const answer = findPendingLoopAnswer(owner, clientRequestId)
  const discussion = findPendingDiscussion(owner, clientRequestId)
  const isElsewhere = (sessionId?: string): boolean => sessionId !== undefined && sessionId !== chatId
  if (answer) {
    const isSame =
      !loopAnswer ||
      (loopAnswer.loopId === answer.loopId &&
        loopAnswer.questionId === answer.questionId &&
        loopAnswer.clientRequestId === answer.clientRequestId)
    if (answer.identity || answer.answerText !== text || isElsewhere(answer.sessionId) || !isSame) {
      throw new Error('resend_answer_identity_conflict')
    }
  }
  if (discussion) {
    const { commandRequestId, storyId, stage, expectedVersion } = discussion
    const isSame =
      !creationDiscussion ||
      (creationDiscussion.commandRequestId === commandRequestId &&
        creationDiscussion.storyId === storyId &&
        creationDiscussion.stage === stage &&
        creationDiscussion.expectedVersion === expectedVersion)
    const isTaken = discussion.identity ?? discussion.resumeCommand
    if (isTaken || discussion.text !== text || isElsewhere(discussion.sessionId) || !isSame) {
      throw new Error('resend_discussion_identity_conflict')
    }
  }
  return {
    loopAnswer: loopAnswer ?? answerRef(answer),
    creationDiscussion: creationDiscussion ?? subjectOf(discussion),
  }
}

function answerRef(answer: ReturnType<typeof findPendingLoopAnswer>): SendOptions['loopAnswer'] {
  if (!answer) return undefined
  const { loopId, questionId, clientRequestId } = answer
  return { loopId, questionId, clientRequestId }
}

function subjectOf(discussion: ReturnType<typeof findPendingDiscussion>): SendOptions['creationDiscussion'] {
  if (!discussion) return undefined
  const { storyId, stage, chapterId, expectedVersion, commandRequestId, sessionId, reviewSnapshot } = discussion
  return { storyId, stage, chapterId, expectedVersion, commandRequestId, sessionId, reviewSnapshot }
}
