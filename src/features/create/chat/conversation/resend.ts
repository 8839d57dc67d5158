/*
 * Handles a message that has no answer yet, either by asking the server about it again or by
 * sending it once more. A resend first compares the errand in memory with the stored record, then
 * gives up the earlier request if that was announced, and only then sends the text. Each longer
 * wait is followed by a check that owner, chat, input and interrupt state are still the same, so
 * that a late result doesn't act on a conversation that has moved on. When a resend fails, the
 * outcome of an announced message is asked for again.
 */
import { showScopedToast } from '@/components/toast/scoped-toast'
import { findMessage, openMessages } from '../ledger/message-ledger'
import { purposeOf } from '../ledger/message-purposes'
import { rowStatusOf } from '../ledger/message-rows'
import { isRetryBlocked, messageIdOf, standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'
import type { ConversationOperations, ResendReference } from './conversation-types'
import type { Errand, Errands } from './errands'
import type { ObserveMessage } from './observe'
import type { MessageOutcomes } from './outcomes'
import type { MessageRecovery } from './message-recovery'
import type { ConversationCore } from './state'

interface ResendParts {
  errands: Errands
  outcomes: MessageOutcomes
  recovery: MessageRecovery
  observe: ObserveMessage
  send: ConversationOperations['send']
  refreshLatest: ConversationOperations['refreshLatest']
}

type ResendOperations = Pick<ConversationOperations, 'retryPendingTurn' | 'resendPendingTurn' | 'checkOutgoingText'>
type ConfirmRendered = Parameters<ConversationOperations['resendPendingTurn']>[1]

/** What a tap on a text does that has no answer: ask again what became of it, or send it again. */
export function createTurnResending(core: ConversationCore, parts: ResendParts): ResendOperations {
  const { state, requests } = core
  const { errands, outcomes, recovery, observe, send, refreshLatest } = parts

  const isOpenHere = (errand: Errand): boolean => errands.isOpen(errand) && core.isInTalk(errand.turn.chatId)
  /** The talk has gone on since it was written. */
  const isOfEarlierChat = ({ chatId }: PendingTurn): boolean => chatId !== null && chatId !== core.chatId()

  // Without an id, the first open message that has left the unsent state and belongs to this talk
  // is taken. Nothing happens if its errand is no longer open here.
  function retry(clientRequestId?: string): void {
    const isAwaited = (turn: PendingTurn): boolean => standingOf(turn) !== 'unsent' && core.isInTalk(turn.chatId)
    const newest = openMessages(state.owner).find(isAwaited)
    const errand = clientRequestId ? errands.find(clientRequestId) : newest && errands.of(newest)
    if (errand && isOpenHere(errand)) void observe(errand, { isInteractive: true })
  }

  // A turn may go again if it is not blocked, belongs to this talk or to no chat yet, and is
  // either unsent or announced. A reference, when given, must also match in owner, chat and
  // request, so a tap on an outdated row has no effect.
  function mayResend({ turn, isAnnounced, owner }: Errand, reference?: ResendReference): boolean {
    const { chatId, clientRequestId } = turn
    const isHere = chatId === null || core.isInTalk(chatId)
    if (isRetryBlocked(turn) || !isHere || (standingOf(turn) !== 'unsent' && !isAnnounced)) return false
    if (!reference) return true
    const { kind, ownerId, requestId } = reference
    return kind === 'turn' && ownerId === owner && reference.chatId === chatId && requestId === clientRequestId
  }

  /** Makes sure that nothing else of the message can still arrive, and sends it like a new one. */
  async function sendAgain(errand: Errand, isUnchanged: () => boolean, confirm: ConfirmRendered): Promise<boolean> {
    // The order matters: the earlier request is given up before the message is marked unsent, and
    // the errand may have ended during that wait, in which case nothing is sent.
    if (errand.isAnnounced) {
      await recovery.giveUp(errand.turn)
      if (!errands.isLive(errand)) return false
      outcomes.keepUnsent(errand)
    }
    // Read only after the steps above, so that the turn is taken as they have left it.
    const { turn, owner } = errand
    // It goes where the talk is. What it answered stands in the earlier chat.
    if (isOfEarlierChat(turn)) return isUnchanged() && send(turn.text, namesOf(turn))
    const { chatId, creationDeliveryRef: question } = turn
    // Without a question there is nothing to confirm. With one, only an explicit true counts: a
    // missing chat or a missing confirm function gives false.
    const wasQuestionSeen = async (): Promise<boolean> =>
      !question || (chatId !== null && (await confirm?.(chatId, question.deliveryId)) === true)
    return isUnchanged() && send(turn.text, { ...sentAgain(owner, turn), wasQuestionSeen })
  }

  return {
    retryPendingTurn: retry,
    async resendPendingTurn(clientRequestId, confirmRendered, reference) {
      const errand = errands.find(clientRequestId)
      if (!errand || !mayResend(errand, reference)) return false
      // The errand may lag behind the ledger. If it says 'unsent' while the stored record says
      // 'accepted', sending again could double the message, so the resend stops here.
      const stored = findMessage(state.owner, clientRequestId)
      if (!stored || standingOf(stored) !== standingOf(errand.turn) || isRetryBlocked(stored)) {
        // Another window has sent it, or has found its end. The history shows that, and why it can't be sent again.
        await refreshLatest()
        return false
      }
      const isUnchanged = core.capture('owner', 'chat', 'inputToken', 'interruptEpoch')
      // Encoding the parts as JSON keeps their borders clear, so different owners, chats and
      // requests can't run together into one key.
      const key = JSON.stringify(['text-resend', state.owner, errand.turn.chatId, clientRequestId])
      // Set while the resend runs and taken back in the finally block, whether it succeeds or
      // fails. Each change is followed by touch.
      errand.isRepeating = true
      errands.touch()
      try {
        const resend = (): Promise<boolean> => sendAgain(errand, isUnchanged, confirmRendered)
        return await requests.run(key, resend, { scope: 'chat-resend', interactive: true })
      } catch {
        // The message would be out of place once the user has moved on, so it is tied to the same
        // check.
        if (isUnchanged()) showScopedToast('暂时没连上，请稍后重试', isUnchanged)
        // The server may have taken it after all.
        if (errand.isAnnounced && isUnchanged()) retry(clientRequestId)
        // A failure within the run is turned into false here, so the caller sees no rejection from
        // it.
        return false
      } finally {
        errand.isRepeating = false
        errands.touch()
      }
    },
    // Looks after a text whose sending was never confirmed: it asks the server first, and calls
    // the given resend only if the text proves unsent or is still just announced.
    async checkOutgoingText(clientRequestId, resend) {
      const errand = errands.find(clientRequestId)
      const status = errand && isOpenHere(errand) && rowStatusOf({ ...errand, isForeground: false }, false)
      // Only a row that is unconfirmed, idle and offers 'reload' goes on, so a check doesn't start
      // beside work that is under way.
      if (!status || !status.unconfirmedSend || status.busy || status.action !== 'reload') return
      // Captured before the question to the server, because the user may write or change the chat
      // while it runs.
      const isUnchanged = core.capture('owner', 'chat', 'inputToken', 'interruptEpoch')
      await observe(errand, { isInteractive: true })
      const isUnsent = standingOf(errand.turn) === 'unsent' || errand.isAnnounced
      if (isUnchanged() && isUnsent && !isRetryBlocked(errand.turn)) await resend(clientRequestId)
    },
  }
}

/**
 * The message keeps its logical id across attempts, while the id of the old request is passed
 * along as retired.
 */
const namesOf = (turn: PendingTurn) => ({
  logicalMessageId: messageIdOf(turn),
  retiredRequestId: turn.clientRequestId,
})

/**
 * For a resend within the same chat, the references of the turn go along too. The purpose is
 * spread last, so its fields win over equal names above.
 */
const sentAgain = (owner: string, turn: PendingTurn) => ({
  ...namesOf(turn),
  creationDeliveryRef: turn.creationDeliveryRef,
  nativeWritingRetryOf: turn.nativeWritingRetryOf,
  architectInvitationId: turn.architectInvitationId,
  ...purposeOf(owner, turn),
})
