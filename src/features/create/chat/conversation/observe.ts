/*
 * Asks the server what became of a message whose answer didn't come the normal way, and repeats
 * this until there is a verdict or the time is used up. One observation runs per message, and
 * later callers share its promise. Inside it a loop asks, turns the reply into an outcome, and
 * reopens the stream when the reply settles nothing. Outcomes go to the conclusion, which
 * finishes, fails or keeps the message, while errors take a separate way that may only pause it.
 * Both work on the same errand, whose step and deadline steer the loop.
 */
import { monotonicNowMs } from '@/platform/clock'
import type { MessageRequest, TurnResult } from '../api/chat-records'
import type { MessageStep } from '../ledger/message-rows'
import { standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'
import { applyChatState } from './chat-state'
import {
  chatErrorCode,
  chatErrorSeq,
  chatErrorStatus,
  isChatMissing,
  isRetryableChatError,
  isTerminalChatError,
  turnFailureCode,
} from './chat-errors'
import { readCompletedReply } from './completed-reply'
import type { Errand, Errands } from './errands'
import type { FinishTurn } from './finish'
import type { ChatHistory } from './history'
import { budgetSpent, INTERACTIVE_WINDOW_MS, observationRemaining } from './observation-window'
import type { MessageOutcomes } from './outcomes'
import { createStreamReopening } from './reopen-stream'
import type { ConversationCore } from './state'

/**
 * The first wait is 2 seconds, the second 4, and each one after that the polling interval. The
 * length of this list also sets how many early attempts are treated leniently.
 */
const RETRY_DELAYS_MS = [2000, 4000]
const POLL_INTERVAL_MS = 10_000
const TIMEOUT_CODE = 'chat_recovery_timeout'

/** The server has never heard of the turn, has only reserved it, has never begun it, has failed at it, or has answered. */
type Outcome = 'missing' | 'reserved' | 'failed' | { unbegun: Partial<PendingTurn> } | TurnResult

/**
 * Steps that claim somebody is asking, so they mustn't outlast the observation.
 */
const ASKING: readonly MessageStep[] = ['asking', 'checking']

/**
 * Null means that the server gave no verdict, which is not the same as never having heard of the
 * message.
 */
const isUnheardOf = (outcome: Outcome | null): boolean => outcome === 'missing' || outcome === 'reserved'

interface ObserveParts {
  errands: Errands
  outcomes: MessageOutcomes
  history: ChatHistory
  finishTurn: FinishTurn
}

export type ObserveMessage = (errand: Errand, options?: { isInteractive?: boolean }) => Promise<void>

/** The server has taken the message, and never begun to answer it. */
export const isUnbegun = ({ found, outcome, turnComplete, executionStarted }: MessageRequest): boolean =>
  found === true && outcome === 'failed' && turnComplete === true && executionStarted === false

/** Such a message can be sent again, unless the server says otherwise. */
function unbegunNote(
  turn: PendingTurn,
  { error, retryAllowed, retryBlockedReason }: MessageRequest,
): Partial<PendingTurn> {
  const changed = 'creation_input_scope_changed'
  // Once the scope has changed it stays so for this turn, even if a later reply doesn't mention
  // it.
  const isScopeChanged = turn.inputScopeChanged === true || [error, retryBlockedReason].includes(changed)
  const blockedBy = isScopeChanged ? changed : 'creation_input_retry_unavailable'
  // A reason already noted on the turn wins. Otherwise only an explicit permission with an
  // unchanged scope leaves the message free: a reply with retryAllowed true and the scope error
  // still blocks it, and so does one without retryAllowed.
  return {
    inputScopeChanged: isScopeChanged || undefined,
    retryBlockedReason: turn.retryBlockedReason ?? (retryAllowed && !isScopeChanged ? undefined : blockedBy),
  }
}

/** Finds out what became of a message whose straight road is broken, and brings it to its end. */
export function createTurnObservation(core: ConversationCore, parts: ObserveParts): ObserveMessage {
  const { state, options, requests } = core
  const { errands, outcomes, history, finishTurn } = parts
  const reopenStream = createStreamReopening(core, { errands, outcomes })

  return function observe(errand, { isInteractive = false } = {}) {
    const { turn, owner } = errand
    if (!errands.isOpen(errand)) return Promise.resolve()
    const key = JSON.stringify(['chat-observe', owner, turn.chatId, turn.clientRequestId])
    // A running observation is joined, not doubled. Somebody who asks himself only moves it
    // forward in the queue.
    if (errand.observation && requests.isPending(key)) {
      if (isInteractive) {
        errands.take(errand, 'checking')
        requests.prioritize(key)
      }
      return errand.observation
    }
    // A message from an earlier input may turn out to be unsent. Then it is kept as such, and the
    // server isn't asked.
    if (errand.inputToken !== state.inputToken && outcomes.keepIfUnsent(errand)) return Promise.resolve()
    if (turn.chatId === null) return Promise.resolve()

    // The deadline must stand before the request is started, because the timeout below is computed
    // from it.
    if (isInteractive) errand.observationDeadline = monotonicNowMs() + INTERACTIVE_WINDOW_MS
    const isConnected = errands.connect(errand)
    if (isInteractive) errands.take(errand, 'checking')
    else if (standingOf(turn) !== 'accepted' && errand.step !== 'lost') errands.take(errand, 'asking')
    // The timeout lies 5 seconds beyond the remaining time, so that the loop can notice the end of
    // its budget first. With a fresh interactive deadline that is about 305 seconds, and with no
    // time left still 35. Errors are turned into a state of the message here, so callers needn't
    // expect them.
    const observation = requests
      .run(key, () => watchMessage(errand, isConnected), {
        scope: 'chat-observers',
        background: !errands.isForeground(errand),
        interactive: isInteractive,
        isCurrent: isConnected,
        timeoutMs: Math.max(30_000, observationRemaining(turn, errand.observationDeadline)) + 5000,
        timeoutError: new Error(TIMEOUT_CODE),
      })
      .catch((error: unknown) => endWithout(errand, isConnected, error))
      .finally(() => {
        // A newer observation may have taken the place of this one, and its field and step must be
        // left alone.
        if (errand.observation !== observation) return
        errand.observation = undefined
        // Nobody asks any more, as when the page was left meanwhile: the message must offer to be asked for again.
        if (errands.isOpen(errand) && ASKING.includes(errand.step)) errands.take(errand, 'paused')
      })
    errand.observation = observation
    return observation
  }

  function endWithout(errand: Errand, isConnected: () => boolean, error: unknown): void {
    // An errand that was taken over or has ended meanwhile must not be changed by a late error.
    if (!isConnected() || !errands.isOpen(errand)) return
    switch (chatErrorCode(error)) {
      // The page is hidden, or shows another chat. The record stays.
      case 'request_operation_cancelled':
        return errands.detach(errand)
      case 'request_operation_preempted':
      case 'chat_observation_budget_elapsed':
      case TIMEOUT_CODE:
        // Running out of time or being pushed aside says nothing about the message, so it is
        // paused and not failed.
        return outcomes.pause(errand)
      case 'creation_chat_not_found':
        return outcomes.forget(errand)
      default:
        return outcomes.fail(errand, turnFailureCode(error), chatErrorSeq(error))
    }
  }

  // Returns without a conclusion when the errand is disconnected or closed. Errors that can't be
  // retried, and a spent budget, are thrown to the caller.
  async function watchMessage(errand: Errand, isConnected: () => boolean): Promise<void> {
    const server = createServerQuestions(errand)
    let isPolling = false
    let known: Outcome | null = null
    for (let attempt = 0; isConnected() && errands.isOpen(errand); attempt++) {
      try {
        known = await server.ask(!isPolling)
        if (!isConnected()) return
        // A message that was posted a moment ago may still be on its way.
        const isLate = isUnheardOf(known) && attempt < RETRY_DELAYS_MS.length
        // Without a deadline, "missing" is doubted on the first two attempts and believed on the
        // third, after waits of 2 and 4 seconds. With a deadline somebody is waiting, so the first
        // verdict counts.
        if (known && !(isLate && errand.observationDeadline === undefined)) return conclude(errand, known)
        // No verdict means that the answer may still be on its way, so the stream is tried. While
        // polling, the questions alone do, unless the server can't answer them.
        if (!known && (!isPolling || !server.canAnswer())) {
          const outcome = await reopenStream(errand, isConnected, () => server.ask(false))
          return isConnected() ? conclude(errand, outcome) : undefined
        }
      } catch (error) {
        // From the third attempt on, a retryable error is survived only if the server can still be
        // asked. The loop then changes to polling and stays with it, as the attempt count never
        // falls.
        const isHopeless = attempt >= RETRY_DELAYS_MS.length && !server.canAnswer()
        if (!isConnected() || !isRetryableChatError(error) || isHopeless) throw error
        isPolling = attempt >= RETRY_DELAYS_MS.length
      }
      const leftMs = observationRemaining(errand.turn, errand.observationDeadline)
      // The verdict may come from an earlier attempt, since a failed question leaves it in place.
      // It is still better than a mere pause.
      if (leftMs === 0 && known && isUnheardOf(known)) return conclude(errand, known)
      if (leftMs === 0) throw budgetSpent()
      if (isPolling) {
        errands.take(errand, 'asking')
        outcomes.stopAwaiting(errand)
      }
      // The wait never exceeds the remaining time: with 1500 ms left, it is 1500 ms and not 10
      // seconds.
      await errands.wait(errand, Math.min(RETRY_DELAYS_MS[attempt] ?? POLL_INTERVAL_MS, leftMs))
    }
  }

  function createServerQuestions(errand: Errand) {
    const { fetchMessageRequest } = options.delivery
    // Kept for one watch only, so the next observation tries the endpoint again.
    let isEndpointMissing = false
    const canAnswer = (): boolean => fetchMessageRequest !== undefined && !isEndpointMissing

    async function fetchRequest(): Promise<MessageRequest | undefined> {
      const { chatId, clientRequestId } = errand.turn
      if (!canAnswer() || chatId === null) return undefined
      try {
        return await fetchMessageRequest?.({ chatId, clientRequestId })
      } catch (error) {
        // This comes before the check for 404, so that a missing chat isn't taken for a missing
        // endpoint.
        if (isTerminalChatError(error) || isChatMissing(error)) throw error
        isEndpointMissing ||= chatErrorStatus(error) === 404
        // Other errors count as no verdict, which leads the loop to the stream.
        return undefined
      }
    }

    async function ask(isFirst: boolean): Promise<Outcome | null> {
      const request = await fetchRequest()
      // The errand may have been closed while the request was under way, and then the reply must
      // not touch it.
      return request && errands.isOpen(errand) ? judge(errand, request, isFirst) : null
    }
    return { canAnswer, ask }
  }

  async function judge(errand: Errand, request: MessageRequest, isFirst: boolean): Promise<Outcome | null> {
    const { found, accepted, status, outcome, turnComplete, executionStarted } = request
    if (!found && !accepted && status === 'not_found') {
      // Without an answer to a cancellation nobody knows whether the reservation still stands; it can be cancelled again.
      const isReserved = request.inputState === 'reserved' || errand.turn.inputTicket !== undefined
      // A reservation matters only where it can be cancelled; elsewhere the message is simply
      // missing.
      return isReserved && options.delivery.cancelReservedInput ? 'reserved' : 'missing'
    }
    if (!found) return null
    if (accepted || executionStarted) errand.isAcknowledged = true
    // Such a reply also matches the failure test below, so it must be picked out first, or the
    // message would lose its chance to be sent again.
    if (isUnbegun(request)) return { unbegun: unbegunNote(errand.turn, request) }
    if (outcome === 'failed' && turnComplete) return 'failed'

    const forMaterials = status === 'waiting_materials'
    if (forMaterials && request.activePreset === 'story-curator' && errands.isInOpenChat(errand)) {
      applyChatState(state, request)
    }
    // A pending reply shows the waiting state only on questions asked before polling. Waiting for
    // materials shows it each time.
    if (forMaterials || (isFirst && outcome === 'pending')) outcomes.awaitReply(errand, { forMaterials })
    else outcomes.accept(errand)
    // Null as long as there is no completed reply, and the loop goes on.
    return readCompletedReply(history, errand.turn, request)
  }

  function conclude(errand: Errand, outcome: Outcome): void {
    if (outcome === 'missing' || outcome === 'reserved') {
      // Set before the failure is handled, and cleared for a missing message, so that an older
      // mark doesn't survive.
      errand.isAnnounced = outcome === 'reserved'
      return outcomes.fail(errand)
    }
    if (outcome === 'failed') return outcomes.fail(errand, 'creation_chat_turn_failed')
    // The outcomes that are plain strings must be dealt with by now, since "in" throws on a
    // string.
    if ('unbegun' in outcome) return outcomes.keepUnsent(errand, undefined, outcome.unbegun)
    finishTurn(errand, outcome, errands.isForeground(errand))
  }
}
