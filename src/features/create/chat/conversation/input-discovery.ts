/*
 * Compares the server's list of a chat's text inputs with the turns stored on this device and the
 * entries already live, and observes those that still seem to be at work. The list is read page by
 * page, narrowed to one attempt for each message, and the attempts are then taken up side by side.
 * An accepted attempt first replaces an unsent local one of the same message. The owner, chat and
 * restore version are captured before the first request and checked after the waits, so late
 * answers for an earlier chat start nothing.
 */
import type { InputIntent } from '../api/chat-records'
import {
  findPendingTurn,
  isDraftDiscarded,
  listPendingTurns,
  removePendingTurn,
  savePendingTurn,
  type PendingTurn,
} from '../records/pending-turns'
import type { TurnJournal } from './journal'
import type { ObserveTurn } from './observe'
import { messageIdOf } from './pending-rows'
import { patchRow } from './rows'
import type { ConversationCore } from './state'
import type { TurnEntries } from './turn-entries'
import type { TurnIntents } from './turn-intents'
import type { ConversationTurns } from './turns'

/**
 * Checked only before each page is requested, so a request already under way can carry the search
 * past this limit.
 */
const LONGEST_SEARCH_MS = 30_000

interface DiscoveryParts {
  entries: TurnEntries
  turns: ConversationTurns
  journal: TurnJournal
  intents: TurnIntents
  observeTurn: ObserveTurn
}

export type InputDiscovery = (chatId: string) => Promise<boolean>

/**
 * Looks through the inputs that the server has heard of, for messages from another phone or from before a crash. True when
 * all were seen.
 */
export function createInputDiscovery(core: ConversationCore, parts: DiscoveryParts): InputDiscovery {
  const { state, options, requests } = core
  const { fetchInputIntents, fetchMessageRequest } = options.delivery
  const { entries, turns, journal } = parts

  const watchTurn = (turn: PendingTurn): void => void parts.observeTurn(journal.enter(turn))

  function watchIntent({ chatId, attemptId, draftText, logicalMessageId }: InputIntent): void {
    // A stored turn is used as it is, with what it already records. Only an attempt unknown here
    // is built from the server's data, and it counts as posted because the server has it.
    const turn = findPendingTurn(state.owner, attemptId) ?? {
      chatId,
      clientRequestId: attemptId,
      logicalMessageId,
      text: draftText,
      afterSeq: 0,
      createdAt: Date.now(),
      streamPostAttempted: true,
      inputTicket: { attemptId },
    }
    if (savePendingTurn(state.owner, turn)) watchTurn(turn)
  }

  /** The server doesn't have this attempt, as far as the page could find out. */
  function isGivenUp({ state: progress, clientRequestId, streamPostAccepted }: PendingTurn): boolean {
    // Without a live entry both flags are false, and only the stored 'not_sent' can give the turn
    // up.
    const { isOnlyReserved = false, hasFailed = false } = entries.get(clientRequestId) ?? {}
    return progress === 'not_sent' || isOnlyReserved || (hasFailed && !streamPostAccepted)
  }

  /** This phone couldn't send the message, and the server has another attempt of it: that one counts. */
  function replaceUnsent({ chatId, attemptId, logicalMessageId }: InputIntent): void {
    const rowId = `u-${logicalMessageId}`
    const stored = state.messages.find((row) => row.inputAttemptId === attemptId && row.userMessageEventId)
    const isReplaced = (turn: PendingTurn): boolean =>
      isGivenUp(turn) &&
      turn.clientRequestId !== attemptId &&
      messageIdOf(turn) === logicalMessageId &&
      parts.intents.isHere(turn)
    for (const turn of listPendingTurns(state.owner).filter(isReplaced)) {
      const next = otherAttempt(turn, chatId, attemptId)
      // The text must be written down under its new name before the old one goes.
      if (!stored && !savePendingTurn(state.owner, next)) continue
      turns.forget(state.owner, turn.clientRequestId)
      if (stored) {
        // Removes the local row first, so that the id stays unique when the stored row takes it
        // over. For message 'm1', the old 'u-m1' goes and the server's row becomes 'u-m1', without
        // a status.
        const others = state.messages.filter((row) => row.id !== rowId || row === stored)
        state.messages = patchRow(others, stored.id, { id: rowId, status: undefined })
      } else watchTurn(next)
    }
  }

  // A reply that holds only white space doesn't count, and neither does one whose question has no
  // event id here yet.
  function isAnswered({ attemptId }: InputIntent): boolean {
    const stored = state.messages.find((row) => row.inputAttemptId === attemptId && row.role === 'user')
    const eventId = stored?.userMessageEventId
    return state.messages.some((row) => {
      return eventId !== undefined && row.replyToUserMessageEventId === eventId && row.content.trim() !== ''
    })
  }

  async function take(intent: InputIntent, isCurrent: () => boolean): Promise<void> {
    const { chatId, attemptId, logicalMessageId, executionState } = intent
    if (isDraftDiscarded(state.owner, chatId, logicalMessageId)) return
    if (isAccepted(intent)) replaceUnsent(intent)
    // A reservation says nothing about a message that lies here.
    else if (listPendingTurns(state.owner).some((turn) => messageIdOf(turn) === logicalMessageId)) return
    // Looked up only now, because replaceUnsent may just have stored a turn under this attempt.
    const known = findPendingTurn(state.owner, attemptId)
    const isOurs = entries.get(attemptId) !== undefined || (known && !journal.isUndecided(known))
    if (executionState === 'terminal' || isOurs || isAnswered(intent)) return

    const isReserved = intent.state === 'reserved'
    // An intent already listed as pending needs no further question. A failed request becomes
    // null, the same as when the server can't be asked.
    const request =
      fetchMessageRequest && executionState !== 'pending'
        ? await requests
            .run(
              JSON.stringify(['chat-discover', state.owner, chatId, attemptId]),
              () => fetchMessageRequest({ chatId, clientRequestId: attemptId }),
              { scope: 'chat-observers', background: true, isCurrent },
            )
            .catch(() => null)
        : null
    // During the wait the attempt may have got an entry, or its reply may have arrived; observing
    // it then would be a second time.
    if (!isCurrent() || entries.get(attemptId) || isAnswered(intent)) return
    if (request?.found && request.turnComplete) return removePendingTurn(state.owner, attemptId)
    const isAtWork = executionState === 'pending' || (request?.found && request.outcome === 'pending')
    // A reservation is watched even when the request failed or found nothing. An accepted attempt
    // with the same result is not, unless it is listed as pending.
    if (isAtWork || (isReserved && !request?.found)) watchIntent(intent)
  }

  /** Null when the end of the list couldn't be read. What is missing is looked for with the next restore. */
  async function readIntents(chatId: string, isCurrent: () => boolean): Promise<InputIntent[] | null> {
    const end = Date.now() + LONGEST_SEARCH_MS
    const intents: InputIntent[] = []
    let beforeSequence: number | undefined
    if (!fetchInputIntents) return null
    try {
      while (Date.now() < end) {
        const page = await fetchInputIntents({ chatId, beforeSequence })
        if (!isCurrent()) return null
        intents.push(...page.items.filter((item) => item.chatId === chatId && item.medium === 'text'))
        if (!page.hasMore) return intents
        const next = page.nextBeforeSequence ?? 0
        // The cursor must fall with each page, or the loop could ask for the same one again. After
        // 40, a next cursor of 39 goes on, while 40 or 0 ends the search with null.
        if (!Number.isSafeInteger(next) || next < 1 || next >= (beforeSequence ?? Infinity)) return null
        beforeSequence = next
      }
    } catch {
      // Said above.
    }
    // Reached when time has run out or a request has failed. The intents gathered so far are
    // dropped, as a partial list could hide the accepted attempt of a message.
    return null
  }

  return async (chatId) => {
    const isCurrent = core.capture('owner', 'chat', 'restoreVersion')
    const intents = await readIntents(chatId, isCurrent)
    if (!intents) return false
    await Promise.all(decisiveIntents(intents).map((intent) => take(intent, isCurrent)))
    return isCurrent()
  }
}

/**
 * A reserved attempt counts as accepted once its execution is pending or terminal; a superseded
 * one doesn't, whatever its execution state.
 */
const isAccepted = ({ state, executionState = '' }: InputIntent): boolean =>
  state === 'accepted' || (state !== 'superseded' && ['pending', 'terminal'].includes(executionState))

/** One attempt of each message, from a list that begins with the newest: the accepted one, or else the newest that is open. */
function decisiveIntents(intents: readonly InputIntent[]): InputIntent[] {
  const decisive = new Map<string, InputIntent>()
  for (const intent of intents.filter(({ state }) => state !== 'superseded')) {
    const known = decisive.get(intent.logicalMessageId)
    // With attempts c (reserved), b (accepted) and a (accepted) of one message, newest first, b
    // replaces c and a changes nothing.
    if (!known || (isAccepted(intent) && !isAccepted(known))) decisive.set(intent.logicalMessageId, intent)
  }
  return [...decisive.values()]
}

/**
 * Keeps the text and the message's identity but clears the state, stream and retry details, which
 * belong to the attempt given up.
 */
const otherAttempt = (turn: PendingTurn, chatId: string, attemptId: string): PendingTurn => ({
  ...turn,
  chatId,
  clientRequestId: attemptId,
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
