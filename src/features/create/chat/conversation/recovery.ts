import type { InputIntent } from '../api/chat-records'
import { listedMessages, type ListedMessage } from '../ledger/listed-inputs'
import {
  forgetMessage,
  isKnownMessage,
  movedTo,
  openMessages,
  replaceMessage,
  underAttempt,
  writeMessage,
} from '../ledger/message-ledger'
import { findAnswer, findStored } from '../ledger/message-rows'
import { isReturnedByServer, messageIdOf, standingOf } from '../ledger/standing'
import type { ChatPointer } from '../records/chat-pointer'
import type { PendingTurn } from '../records/pending-turns'
import { runDetached } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import type { TellTurnEnd } from './conversation-types'
import type { Errand, Errands } from './errands'
import { isUnbegun, type ObserveMessage } from './observe'
import type { MessageOutcomes } from './outcomes'
import type { ConversationCore } from './state'

const LONGEST_SEARCH_MS = 30_000

interface RecoveryParts {
  errands: Errands
  outcomes: MessageOutcomes
  target: ChatTarget
  observe: ObserveMessage
  tellTurnEnd: TellTurnEnd
}

export type MessageRecovery = ReturnType<typeof createMessageRecovery>

/** Takes up what earlier visits, other windows and other phones have left open. It asks, and sends nothing. */
export function createMessageRecovery(core: ConversationCore, parts: RecoveryParts) {
  const { state, options } = core
  const { delivery } = options
  const { errands, outcomes, target, observe, tellTurnEnd } = parts

  const isSameRecord = (one: PendingTurn, other: PendingTurn): boolean =>
    one.clientRequestId === other.clientRequestId && one.chatId === other.chatId

  const isAnswered = (turn: PendingTurn): boolean =>
    findAnswer(state.history, findStored(state.history, turn)?.userMessageEventId) !== undefined

  /** What this page does about a message begins anew when another window has sent it again. */
  function takeUp({ isArriving = false } = {}): void {
    const turns = openMessages(state.owner)
    for (const errand of errands.all()) {
      const isKept = turns.some((turn) => isSameRecord(turn, errand.turn))
      const isBusy = errand.step === 'sending' || errand.connection || errand.observation
      if (isKept || isBusy || errand.step === 'over') continue
      errands.drop(errand)
      const { turn } = errand
      // Another window has found its end.
      if (!turns.some((one) => messageIdOf(one) === messageIdOf(turn))) {
        tellTurnEnd({ messageId: messageIdOf(turn), medium: 'text', chatId: turn.chatId ?? '', outcome: 'answered' })
      }
    }
    for (const turn of turns) {
      const known = errands.of(turn)
      const isUnsent = standingOf(turn) === 'unsent'
      const errand = known ?? errands.begin(turn, { step: isUnsent ? 'resting' : 'paused' })
      const isIdle = !errand.handle && !errand.observation && errands.isOpen(errand)
      if (!isUnsent && isIdle && (isArriving || !known || isAnswered(turn))) void observe(errand)
    }
  }

  /** Null when the end of the list couldn't be read. What is missing is looked for with the next restore. */
  async function readListed(chatId: string, isCurrent: () => boolean): Promise<ListedMessage[] | null> {
    const { fetchInputIntents } = delivery
    const end = Date.now() + LONGEST_SEARCH_MS
    const intents: InputIntent[] = []
    let beforeSequence: number | undefined
    if (!fetchInputIntents) return null
    try {
      while (Date.now() < end) {
        const page = await fetchInputIntents({ chatId, beforeSequence })
        if (!isCurrent()) return null
        intents.push(...page.items)
        if (!page.hasMore) return listedMessages(chatId, intents)
        const next = page.nextBeforeSequence ?? 0
        if (!Number.isSafeInteger(next) || next < 1 || next >= (beforeSequence ?? Infinity)) return null
        beforeSequence = next
      }
    } catch {
      // Said above.
    }
    return null
  }

  function follow(turn: PendingTurn): void {
    void observe(errands.begin(turn, { step: 'paused' }))
  }

  function takeListed({ chatId, messageId, text, acceptedId, isPending, reservedIds }: ListedMessage): void {
    const own = openMessages(state.owner).find((turn) => messageIdOf(turn) === messageId)
    const attemptId = acceptedId ?? reservedIds[0] ?? messageId
    if (own) {
      const isNews = own.clientRequestId !== attemptId || (standingOf(own) === 'unsent' && !isReturnedByServer(own))
      // A reservation says nothing about a message that lies here.
      if (acceptedId && isNews) follow(replaceMessage(state.owner, own, underAttempt(own, chatId, acceptedId)))
      return
    }
    // The history tells of what is over.
    const isOver = acceptedId !== undefined && !isPending
    if (isOver || isKnownMessage(state.owner, chatId, messageId) || errands.find(attemptId)) return
    const afterSeq = state.pointer?.lastSeq ?? 0
    const found = {
      chatId,
      clientRequestId: attemptId,
      logicalMessageId: messageId,
      text,
      afterSeq,
      createdAt: Date.now(),
    }
    follow(writeMessage(state.owner, underAttempt(found, chatId, attemptId)))
  }

  async function giveUp({ chatId, clientRequestId: attemptId }: Pick<PendingTurn, 'chatId' | 'clientRequestId'>) {
    if (!delivery.cancelReservedInput || chatId === null) return
    const given = await delivery.cancelReservedInput({ chatId, attemptId })
    const isGivenUp = given.chatId === chatId && given.attemptId === attemptId && given.state === 'superseded'
    if (!isGivenUp) throw new Error('resend_not_fenced')
  }

  return {
    takeUp,
    /** Looks through the server's list for messages from another phone, or from before a crash. */
    async discover(chatId: string): Promise<void> {
      const listed = await readListed(chatId, core.capture('owner', 'chat', 'restoreVersion'))
      listed?.forEach(takeListed)
    },
    /** The server gives the reservation up, so a post that is still on its way can't arrive any more. */
    giveUp,
    /**
     * Gives up every other attempt to send a message. False when the server has taken one of them: that one counts. The own
     * attempt must be reserved before, or two phones could both find nothing.
     */
    async settleOthers(errand: Errand, isCurrent: () => boolean): Promise<boolean> {
      const { turn } = errand
      const { chatId, clientRequestId } = turn
      if (chatId === null || !delivery.fetchInputIntents) return true
      const listed = await readListed(chatId, isCurrent)
      if (!isCurrent()) return false
      if (!listed) throw new Error('resend_state_unavailable')
      const { acceptedId, reservedIds = [] } = listed.find(({ messageId }) => messageId === messageIdOf(turn)) ?? {}
      if (acceptedId && acceptedId !== clientRequestId) {
        const request = await delivery.fetchMessageRequest?.({ chatId, clientRequestId: acceptedId })
        if (!isCurrent()) return false
        if (!request || !isUnbegun(request)) {
          outcomes.letGo(errand)
          outcomes.release(errand)
          follow(replaceMessage(state.owner, turn, underAttempt(turn, chatId, acceptedId)))
          return false
        }
      }
      for (const other of reservedIds) if (other !== clientRequestId) await giveUp({ chatId, clientRequestId: other })
      return true
    },
    /** What was written before there was a chat belongs to the open one, and so do unsent words of chats that led to it. */
    bringUnsent(pointer: ChatPointer, passedIds: ReadonlySet<string>): void {
      const { owner } = state
      for (const turn of openMessages(owner)) {
        const { chatId } = turn
        const errand = errands.of(turn)
        if (standingOf(turn) !== 'unsent' || (errand && errands.isOpen(errand))) continue
        const isMoved = chatId !== null && chatId !== pointer.chatId && passedIds.has(chatId)
        if (!isMoved && !(chatId === null && target.belongsToWindow(turn, pointer))) continue
        const bound = { ...turn, chatId: pointer.chatId, afterSeq: pointer.lastSeq }
        errands.begin(replaceMessage(owner, turn, isMoved ? movedTo(turn, pointer) : bound))
        // Nobody shall send it from where it was.
        if (isMoved) runDetached(() => giveUp(turn))
      }
    },
    /** A new conversation that never got a chat, and in which words of this window wait. */
    findUnsentConversation: (): string | undefined =>
      openMessages(state.owner)
        .filter(({ chatId, windowId }) => chatId === null && windowId === options.windowScope?.windowId)
        .flatMap(({ inputTarget }) => (inputTarget?.kind === 'new' ? inputTarget.conversationId : []))[0],
    /** The chat is gone, and with it whatever it was to answer. */
    forgetChat(chatId: string): void {
      const isAwaited = (turn: PendingTurn): boolean => turn.chatId === chatId && standingOf(turn) !== 'unsent'
      for (const turn of openMessages(state.owner).filter(isAwaited)) {
        const errand = errands.of(turn)
        if (errand) outcomes.forget(errand)
        else forgetMessage(state.owner, turn)
      }
    },
  }
}
