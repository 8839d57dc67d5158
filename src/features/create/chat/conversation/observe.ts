import type { MessageRequest, TurnResult } from '../api/chat-records'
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
import type { FinishTurn } from './finish'
import type { ChatHistory } from './history'
import { budgetSpent, INTERACTIVE_WINDOW_MS, observationRemaining } from './observation-window'
import { userRowId } from './pending-rows'
import { createStreamReopening } from './reopen-stream'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

const RETRY_DELAYS_MS = [2000, 4000]
const POLL_INTERVAL_MS = 10_000
const TIMEOUT_CODE = 'chat_recovery_timeout'

/** The server has never heard of the turn, has only reserved it, has never begun it, has failed at it, or has answered. */
type Outcome = 'missing' | 'reserved' | 'unexecuted' | 'failed' | TurnResult

const isUnheardOf = (outcome: Outcome | null): boolean => outcome === 'missing' || outcome === 'reserved'

interface ObserveParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  history: ChatHistory
  finishTurn: FinishTurn
}

export type ObserveTurn = (entry: TurnEntry, options?: { isInteractive?: boolean }) => Promise<void>

/** Finds out what became of a turn whose straight road is broken, and brings it to its end. */
export function createTurnObservation(core: ConversationCore, parts: ObserveParts): ObserveTurn {
  const { state, options, requests } = core
  const { entries, rows, turns, history, finishTurn } = parts
  const reopenStream = createStreamReopening(core, { entries, turns })

  return function observeTurn(entry, { isInteractive = false } = {}) {
    const { turn, owner } = entry
    if (!entries.isOpen(entry)) return Promise.resolve()
    const key = JSON.stringify(['chat-observe', owner, turn.chatId, turn.clientRequestId])
    if (isInteractive && rows.rowOf(userRowId(turn))?.status?.action === 'reload') {
      rows.showStatus(entry, { canReload: true, isChecking: true })
    }
    if (entry.observation && requests.isPending(key)) {
      if (isInteractive) requests.prioritize(key)
      return entry.observation
    }
    if (entry.inputToken !== state.inputToken && turns.settleNotSent(entry)) return Promise.resolve()
    if (turn.chatId === null) return Promise.resolve()

    if (isInteractive) entry.observationDeadline = Date.now() + INTERACTIVE_WINDOW_MS
    const isConnected = entries.connect(entry)
    const isUnclear = !turn.streamPostAccepted && turn.state !== 'not_sent' && !entry.hasFailed
    if (isUnclear && !isInteractive) rows.showStatus(entry, { isObserving: true })
    const observation = requests
      .run(key, () => watchTurn(entry, isConnected), {
        scope: 'chat-observers',
        background: !entries.isForeground(entry),
        interactive: isInteractive,
        isCurrent: isConnected,
        timeoutMs: Math.max(30_000, observationRemaining(turn, entry.observationDeadline)) + 5000,
        timeoutError: new Error(TIMEOUT_CODE),
      })
      .catch((error: unknown) => endWithout(entry, isConnected, error))
      .finally(() => {
        if (entry.observation === observation) entry.observation = undefined
      })
    entry.observation = observation
    return observation
  }

  function endWithout(entry: TurnEntry, isConnected: () => boolean, error: unknown): void {
    if (!isConnected() || entry.isSettled) return
    switch (chatErrorCode(error)) {
      // The page is hidden, or shows another chat. The journal keeps the turn.
      case 'request_operation_cancelled':
        return entries.detach(entry)
      case 'request_operation_preempted':
      case 'chat_observation_budget_elapsed':
      case TIMEOUT_CODE:
        return turns.pause(entry)
      case 'creation_chat_not_found':
        return turns.forget(entry.owner, entry.turn.clientRequestId)
      default:
        return turns.fail(entry, turnFailureCode(error), chatErrorSeq(error))
    }
  }

  async function watchTurn(entry: TurnEntry, isConnected: () => boolean): Promise<void> {
    const server = createServerQuestions(entry)
    let isPolling = false
    for (let attempt = 0; isConnected() && !entry.isSettled; attempt++) {
      try {
        const known = await server.ask(!isPolling)
        if (!isConnected()) return
        // A message that was posted a moment ago may still be on its way.
        const isLate = isUnheardOf(known) && entry.postAttempted && attempt < RETRY_DELAYS_MS.length
        if (known && !(isLate && entry.observationDeadline === undefined)) return conclude(entry, known)
        if (!known && (!isPolling || !server.canAnswer())) {
          const outcome = await reopenStream(entry, isConnected, () => server.ask(false))
          return isConnected() ? conclude(entry, outcome) : undefined
        }
      } catch (error) {
        const isHopeless = attempt >= RETRY_DELAYS_MS.length && !server.canAnswer()
        if (!isConnected() || !isRetryableChatError(error) || isHopeless) throw error
        isPolling = attempt >= RETRY_DELAYS_MS.length
      }
      const leftMs = observationRemaining(entry.turn, entry.observationDeadline)
      if (leftMs === 0) throw budgetSpent()
      if (isPolling) {
        rows.showStatus(entry, { isObserving: true })
        turns.clearAwaited(entry)
      }
      await entries.wait(entry, Math.min(RETRY_DELAYS_MS[attempt] ?? POLL_INTERVAL_MS, leftMs))
    }
  }

  function createServerQuestions(entry: TurnEntry) {
    const { fetchMessageRequest } = options.delivery
    let isEndpointMissing = false
    const canAnswer = (): boolean => fetchMessageRequest !== undefined && !isEndpointMissing

    async function fetchRequest(): Promise<MessageRequest | undefined> {
      const { chatId, clientRequestId } = entry.turn
      if (!canAnswer() || chatId === null) return undefined
      try {
        return await fetchMessageRequest?.({ chatId, clientRequestId })
      } catch (error) {
        if (isTerminalChatError(error) || isChatMissing(error)) throw error
        isEndpointMissing ||= chatErrorStatus(error) === 404
        return undefined
      }
    }

    async function ask(isFirst: boolean): Promise<Outcome | null> {
      const request = await fetchRequest()
      return request && entries.isOpen(entry) ? judge(entry, request, isFirst) : null
    }
    return { canAnswer, ask }
  }

  async function judge(entry: TurnEntry, request: MessageRequest, isFirst: boolean): Promise<Outcome | null> {
    const { found, accepted, status, outcome, turnComplete, executionStarted } = request
    const isUnknown = !found && !accepted && status === 'not_found'
    // Without an answer to a cancellation nobody knows whether the reservation still stands; it can be cancelled again.
    const isAnnounced =
      request.inputState === 'reserved' || (entry.postAttempted && entry.turn.inputTicket !== undefined)
    entry.isOnlyReserved = isUnknown && isAnnounced
    if (isUnknown) return entry.isOnlyReserved && options.delivery.cancelReservedInput ? 'reserved' : 'missing'
    if (!found) return null
    if (accepted || executionStarted) entry.isAcknowledged = true
    if (outcome === 'failed' && turnComplete) return turns.markUnexecuted(entry, request) ? 'unexecuted' : 'failed'

    const forMaterials = status === 'waiting_materials'
    if (forMaterials && request.activePreset === 'story-curator' && entries.isInOpenChat(entry)) {
      applyChatState(state, request)
    }
    if (forMaterials || (isFirst && outcome === 'pending')) turns.showWaiting(entry, { forMaterials })
    else turns.acceptObserved(entry)
    return readCompletedReply(history, entry.turn, request)
  }

  function conclude(entry: TurnEntry, outcome: Outcome): void {
    if (outcome === 'missing') return turns.takeBack(entry)
    if (outcome === 'failed') return turns.fail(entry, 'creation_chat_turn_failed')
    if (outcome === 'unexecuted') return void turns.settleNotSent(entry)
    if (outcome === 'reserved') {
      entry.hasFailed = true
      rows.showStatus(entry)
      return turns.letGo(entry)
    }
    finishTurn(entry, outcome, entries.isForeground(entry))
  }
}
