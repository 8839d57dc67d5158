import { monotonicNowMs } from '@/platform/clock'
import type { InputIntent } from '../api/chat-records'
import { listedMessages, type ListedAttempt, type ListedMessage, type Medium } from '../ledger/listed-inputs'
import {
  findMessage,
  forgetMessage,
  isKnownMessage,
  openMessages,
  replaceMessage,
  underAttempt,
  writeMessage,
} from '../ledger/message-ledger'
import { dropPurpose } from '../ledger/message-purposes'
import { findAnswer, findStored } from '../ledger/message-rows'
import { freshTurn, isRetryBlocked, isReturnedByServer, messageIdOf, standingOf } from '../ledger/standing'
import { isTextShown, type WindowPlace } from '../ledger/text-place'
import { whenWindowIsClosed } from '@/platform/open-windows'
import type { ChatPointer } from '../records/chat-pointer'
import type { PendingTurn } from '../records/pending-turns'
import { isChatMissing } from './chat-errors'
import type { ChatTarget } from './chat-target'
import type { TellTurnEnd } from './conversation-types'
import type { ConversationTask } from './conversation-task'
import type { Errand, Errands } from './errands'
import { isUnbegun, type ObserveMessage } from './observe'
import type { MessageOutcomes } from './outcomes'
import type { ConversationCore } from './state'

const LONGEST_SEARCH_MS = 30_000

interface RecoveryParts {
  errands: Errands
  outcomes: MessageOutcomes
  target: ChatTarget
  task: ConversationTask
  observe: ObserveMessage
  tellTurnEnd: TellTurnEnd
}

export type MessageRecovery = ReturnType<typeof createMessageRecovery>

/** Takes up what earlier visits, other windows and other phones have left open. It asks, and sends nothing. */
export function createMessageRecovery(core: ConversationCore, parts: RecoveryParts) {
  const { state, options } = core
  const { delivery } = options
  const { errands, outcomes, target, task, observe, tellTurnEnd } = parts

  /** The same attempt, at the same place, and as far on its way. */
  const isSameRecord = (one: PendingTurn, other: PendingTurn): boolean =>
    one.clientRequestId === other.clientRequestId &&
    one.chatId === other.chatId &&
    one.windowId === other.windowId &&
    one.inputTarget?.kind === other.inputTarget?.kind &&
    standingOf(one) === standingOf(other) &&
    isRetryBlocked(one) === isRetryBlocked(other)

  const isAnswered = (turn: PendingTurn): boolean =>
    findAnswer(state.history, findStored(state.history, turn)?.userMessageEventId) !== undefined

  /** What this page does about a message begins anew when another window has sent it again. */
  function takeUp({ isArriving = false } = {}): void {
    const turns = openMessages(state.owner)
    for (const errand of errands.all()) {
      const isKept = turns.some((turn) => isSameRecord(turn, errand.turn))
      const isBusy = errand.step === 'sending' || errand.connection || errand.observation
      if (isKept || isBusy || errand.step === 'over') continue
      outcomes.release(errand)
      errands.drop(errand)
      const { turn } = errand
      // Another window has found its end.
      if (!turns.some((one) => messageIdOf(one) === messageIdOf(turn))) {
        tellTurnEnd({ messageId: messageIdOf(turn), medium: 'text', chatId: turn.chatId ?? '', outcome: 'answered' })
      }
    }
    for (const turn of turns) {
      const isUnsent = standingOf(turn) === 'unsent'
      const known = errands.of(turn)
      const errand = known ?? errands.begin(turn, { step: isUnsent ? 'resting' : 'paused' })
      const isIdle = !errand.handle && !errand.observation && errands.isOpen(errand)
      if (!isUnsent && isIdle && (isArriving || !known || isAnswered(turn))) void observe(errand)
    }
  }

  /** Null when the end of the list couldn't be read. */
  async function readIntents(chatId: string, isCurrent: () => boolean, endMs: number): Promise<InputIntent[] | null> {
    const { fetchInputIntents } = delivery
    const intents: InputIntent[] = []
    let beforeSequence: number | undefined
    if (!fetchInputIntents) return null
    try {
      while (monotonicNowMs() < endMs) {
        const page = await fetchInputIntents({ chatId, beforeSequence })
        if (!isCurrent()) return null
        intents.push(...page.items.filter((intent) => intent.chatId === chatId))
        if (!page.hasMore) return intents
        const next = page.nextBeforeSequence ?? 0
        if (!Number.isSafeInteger(next) || next < 1 || next >= (beforeSequence ?? Infinity)) return null
        beforeSequence = next
      }
    } catch (error) {
      // Nothing can be accepted in a chat that is gone.
      if (isChatMissing(error) && chatId !== core.chatId()) return []
    }
    return null
  }

  /** What all chats of the talk say. Null when one couldn't be read; the next restore looks again. */
  async function readListed(isCurrent: () => boolean, medium?: Medium): Promise<ListedMessage[] | null> {
    const endMs = monotonicNowMs() + LONGEST_SEARCH_MS
    const lists = await Promise.all(core.talk().map((chatId) => readIntents(chatId, isCurrent, endMs)))
    return lists.includes(null)
      ? null
      : listedMessages(
          lists.flatMap((list) => list ?? []),
          medium,
        )
  }

  /** Notes where a text is from now on. What the page does about it goes on. */
  function rewrite(turn: PendingTurn, next: PendingTurn): void {
    const errand = errands.of(turn)
    const written = replaceMessage(state.owner, turn, next)
    if (errand) errand.turn = written
    errands.touch()
  }

  function follow(turn: PendingTurn): void {
    void observe(errands.begin(turn, { step: 'paused' }))
  }

  function takeListed({ messageId, text, accepted, isPending, reserved }: ListedMessage): void {
    const own = openMessages(state.owner).find((turn) => messageIdOf(turn) === messageId)
    const attempt = accepted ?? reserved[0]
    if (!attempt) return
    const { chatId, attemptId } = attempt
    if (own) {
      const isNews = own.clientRequestId !== attemptId || (standingOf(own) === 'unsent' && !isReturnedByServer(own))
      // A reservation says nothing about a message that lies here.
      if (!accepted || !isNews) return
      // If the server never begins this attempt either, the question that the text answers is still over.
      const { inputScopeChanged } = own
      follow(replaceMessage(state.owner, own, { ...underAttempt(own, chatId, attemptId), inputScopeChanged }))
      return
    }
    // The history tells of what is over.
    const isOver = accepted !== undefined && !isPending
    if (isOver || isKnownMessage(state.owner, chatId, messageId) || errands.find(attemptId)) return
    const found = {
      chatId,
      clientRequestId: attemptId,
      logicalMessageId: messageId,
      text,
      afterSeq: chatId === core.chatId() ? (state.pointer?.lastSeq ?? 0) : 0,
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

  /**
   * Gives up all attempts to send a message but one, in every chat of the talk. Gives the one that the server has taken, if
   * there is one: then that counts, and nothing is given up.
   */
  async function takeBack(
    messageId: string,
    isCurrent: () => boolean,
    { medium, ownId }: { medium?: Medium; ownId?: string } = {},
  ): Promise<ListedAttempt | undefined> {
    const listed = await readListed(isCurrent, medium)
    if (!listed) throw new Error('resend_state_unavailable')
    const { accepted, reserved = [] } = listed.find((message) => message.messageId === messageId) ?? {}
    const isOwn = accepted?.attemptId === ownId
    if (accepted && !isOwn && (medium === 'voice' || !(await isUnbegunAttempt(accepted)))) return accepted
    for (const { chatId, attemptId } of reserved) {
      if (attemptId !== ownId && isCurrent()) await giveUp({ chatId, clientRequestId: attemptId })
    }
    return undefined
  }

  async function isUnbegunAttempt({ chatId, attemptId }: ListedAttempt): Promise<boolean> {
    const request = await delivery.fetchMessageRequest?.({ chatId, clientRequestId: attemptId })
    return request !== undefined && isUnbegun(request)
  }

  return {
    takeUp,
    /** Looks through the server's lists for messages from another phone, or from before a crash. */
    async discover(): Promise<void> {
      const listed = await readListed(core.capture('owner', 'chat', 'restoreVersion'))
      listed?.forEach(takeListed)
    },
    /** The server gives the reservation up, so a post that is still on its way can't arrive any more. */
    giveUp,
    takeBack,
    /**
     * Whether a message may be posted that was sent before. The own attempt must be reserved by then, or two phones could
     * both find nothing.
     */
    async maySendAgain(errand: Errand, isCurrent: () => boolean): Promise<boolean> {
      const { turn } = errand
      const { chatId, clientRequestId } = turn
      if (chatId === null || !delivery.fetchInputIntents) return true
      const accepted = await takeBack(messageIdOf(turn), isCurrent, { ownId: clientRequestId })
      if (!isCurrent()) return false
      if (accepted) {
        outcomes.letGo(errand)
        outcomes.release(errand)
        follow(replaceMessage(state.owner, turn, underAttempt(turn, accepted.chatId, accepted.attemptId)))
        return false
      }
      // Another phone may have gone on with the talk, and with this message.
      const chat = await target.fetchChat(chatId)
      if (isCurrent()) task.follow(chat)
      return !chat.foregroundChat
    },
    /** What has waited for the chat that the window has just got goes into it, also a text that is just leaving. */
    bindWaiting(place: WindowPlace, { chatId, lastSeq: afterSeq }: ChatPointer): void {
      for (const turn of openMessages(state.owner)) {
        if (turn.chatId === null && isTextShown(turn, place)) rewrite(turn, { ...turn, chatId, afterSeq })
      }
    },
    /** What wasn't sent in a chat that is gone, or has waited for it, waits for any other: without what it answered there. */
    freeTexts(chatId: string): void {
      const { owner } = state
      for (const turn of openMessages(owner)) {
        const { clientRequestId, text, createdAt, inputTarget } = turn
        const isWaiting = turn.chatId === null && inputTarget?.kind === 'chat' && inputTarget.chatId === chatId
        if (standingOf(turn) !== 'unsent' || (turn.chatId !== chatId && !isWaiting)) continue
        const words = { clientRequestId, logicalMessageId: messageIdOf(turn), text, createdAt }
        // What waits belongs to its window.
        const windowId = isWaiting ? turn.windowId : options.windowScope?.windowId
        const free = freshTurn({ ...words, chatId: null, afterSeq: 0, windowId })
        dropPurpose(owner, clientRequestId, free)
        rewrite(turn, free)
      }
    },
    /** What was written in windows that are closed, and is shown at this place, comes along there. */
    async takeOver(place: WindowPlace): Promise<void> {
      const { owner } = state
      const { windowId } = place
      if (!windowId) return
      const isWanted = (turn: PendingTurn): boolean =>
        turn.chatId === null && turn.windowId !== windowId && isTextShown({ ...turn, windowId }, place)
      for (const { windowId: otherId = '', clientRequestId } of openMessages(owner).filter(isWanted)) {
        await whenWindowIsClosed(otherId, () => {
          const turn = findMessage(owner, clientRequestId)
          if (turn && isWanted(turn) && owner === state.owner) rewrite(turn, { ...turn, windowId })
        })
      }
    },
    /** A new conversation that never got a chat, and in which words of this window wait. */
    findUnsentConversation: (): string | undefined =>
      openMessages(state.owner)
        .filter(({ chatId, windowId }) => chatId === null && windowId === options.windowScope?.windowId)
        .flatMap(({ inputTarget }) => (inputTarget?.kind === 'new' ? inputTarget.conversationId : []))[0],
    /** The chat is gone, and with it the messages that it was to answer. */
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
