/*
 * Listens again to the reply of a turn until the reply is whole, the server reports an outcome by
 * another way, or the observation time runs out. The returned function loops: each round opens the
 * stream once, and when that round ends merely because a time limit passed, it asks the server,
 * pauses, and measures the remaining time afresh. Within a round, stream events, two timers and a
 * regular status question compete, and the first to finish closes all the others. The stream path
 * is kept in the turn's record, so later rounds reuse it.
 */
import { withQuery } from '@/lib/query'
import type { TurnResult } from '../api/chat-records'
import { writeMessage } from '../ledger/message-ledger'
import { standingOf } from '../ledger/standing'
import { isChatStreamPath } from '../records/stream-path'
import type { ChatStreamHandle } from '../stream/reply-stream-types'
import { turnFailureCode } from './chat-errors'
import { budgetSpent, ObservationWindowError, observationRemaining } from './observation-window'
import type { ConversationCore } from './state'
import type { Errand, Errands } from './errands'
import type { MessageOutcomes } from './outcomes'

const STATUS_INTERVAL_MS = 30_000
/**
 * Starts anew with every chunk or tool event, unlike the limit on the whole stream below, which
 * runs from the opening and is never extended.
 */
const LONGEST_SILENCE_MS = 120_000
const LONGEST_STREAM_MS = 300_000
/** For a turn whose time was over before the page could look. */
const GRACE_MS = 30_000
const PAUSE_MS = 5000

interface ReopenParts {
  errands: Errands
  outcomes: MessageOutcomes
}

/** Asks the server what became of the turn; null when it has nothing new. */
export type AskForOutcome<Outcome> = () => Promise<Outcome | null>

/**
 * Listens to the reply of a turn once more. The server tells it from the start, so nothing of it is shown before the end:
 * the reply arrives whole.
 */
export function createStreamReopening(core: ConversationCore, { errands, outcomes }: ReopenParts) {
  const { delivery } = core.options

  // Needs a turn that already belongs to a chat. A stored path wins over a newly built one, but
  // both must pass the same check against the chat and request.
  function pathOf(errand: Errand): string {
    const { chatId, clientRequestId, afterSeq, streamPath } = errand.turn
    if (chatId === null) throw new Error('chat_request_not_bound')
    const stream = `/api/v1/creation/chats/${encodeURIComponent(chatId)}/messages/stream`
    const path = streamPath ?? withQuery(stream, { afterSeq, clientRequestId, autoRead: '0' })
    if (!isChatStreamPath(path, chatId, clientRequestId)) {
      throw new Error('the saved stream recovery path does not match this chat request')
    }
    // Storing the path fixes the afterSeq it was built with, so a later round asks for the same
    // stretch of the reply even if the turn's afterSeq has changed.
    if (!streamPath) errand.turn = writeMessage(errand.owner, { ...errand.turn, streamPath: path })
    return path
  }

  function listen<Outcome>(errand: Errand, leftMs: number, ask: AskForOutcome<Outcome>): Promise<Outcome | TurnResult> {
    const streamPath = pathOf(errand)
    return new Promise((resolve, reject) => {
      let stream: ChatStreamHandle | undefined
      let isOver = false
      // Tells a limit of this round from the end of the whole budget. With 200,000 ms left,
      // silence ends the round after 120,000 ms with an ObservationWindowError, which may lead to
      // another round, while the cap fires at 200,000 ms as budgetSpent, because 200,000 is below
      // 300,000.
      const windowOver = (limitMs: number) => (): void =>
        end(() => reject(leftMs <= limitMs ? budgetSpent() : new ObservationWindowError(WINDOW_ELAPSED)))
      let idle = setTimeout(windowOver(LONGEST_SILENCE_MS), Math.min(LONGEST_SILENCE_MS, leftMs))
      const cap = setTimeout(windowOver(LONGEST_STREAM_MS), Math.min(LONGEST_STREAM_MS, leftMs))
      // A null answer lets the listening go on, but a failed question ends the round with that
      // error.
      const status = setInterval(() => {
        ask().then(
          (known) => known && end(() => resolve(known)),
          (error: unknown) => end(() => reject(error)),
        )
      }, STATUS_INTERVAL_MS)

      // The first caller settles the promise, and later ones do nothing. The stream may still be
      // undefined here if an event arrives while openStream is running.
      function end(settle: () => void): void {
        if (isOver) return
        isOver = true
        clearTimeout(idle)
        clearTimeout(cap)
        clearInterval(status)
        stream?.close()
        settle()
      }
      function noteActivity(tool?: string): void {
        clearTimeout(idle)
        idle = setTimeout(windowOver(LONGEST_SILENCE_MS), Math.min(LONGEST_SILENCE_MS, leftMs))
        if (tool === undefined) outcomes.awaitReply(errand)
        else outcomes.showTool(errand, tool)
      }
      stream = delivery.openStream(
        { streamPath },
        {
          onChunk: () => noteActivity(),
          onTool: ({ name }) => {
            outcomes.noteTool(errand, name)
            noteActivity(name)
          },
          onDone: (result) => end(() => resolve({ ...result, replySeq: result.replySeq ?? result.lastSeq })),
          onTtsReady: () => undefined,
          onTtsError: () => undefined,
          // The event's fields are copied onto the Error so that they survive the rejection. Such
          // an error is no ObservationWindowError, so reopenStream passes it on instead of trying
          // again.
          onError: (event) => end(() => reject(Object.assign(new Error(event.error), event))),
        },
      )
      // It may have failed at once.
      if (isOver) return stream.close()
      errands.hold(errand, {
        close: () => end(() => reject(new Error('stream recovery was interrupted'))),
        suspendReconnect: () => stream?.suspendReconnect(),
      })
    })
  }

  return async function reopenStream<Outcome>(
    errand: Errand,
    isConnected: () => boolean,
    ask: AskForOutcome<Outcome>,
  ): Promise<Outcome | TurnResult> {
    const remaining = (): number => observationRemaining(errand.turn, errand.observationDeadline)
    // The grace period is granted once, before the first round, and only without a set deadline.
    // Later rounds take the plain remainder.
    let leftMs = remaining() || (errand.observationDeadline === undefined ? GRACE_MS : 0)
    for (;;) {
      if (leftMs === 0) throw budgetSpent()
      try {
        return await listen(errand, leftMs, ask)
      } catch (error) {
        const { backgroundGenerationStartedAt } = errand.turn
        // Another round makes sense only for a turn that the server has accepted or is generating
        // in the background. Any other failure, or a lost connection, goes to the caller.
        const isAtWork = standingOf(errand.turn) === 'accepted' || backgroundGenerationStartedAt !== undefined
        const isPatient = error instanceof ObservationWindowError && isAtWork && !turnFailureCode(error)
        if (!isConnected() || !isPatient) throw error
      }
      // Asked before the pause, since the outcome may have come after the last status question.
      const known = await ask()
      if (known) return known
      if (isConnected()) await errands.wait(errand, Math.min(PAUSE_MS, remaining()))
      if (!isConnected()) throw new Error('stream recovery was interrupted')
      leftMs = remaining()
    }
  }
}

/**
 * Read only when a timer fires, by which time the module has been evaluated, so it can stand below
 * its use.
 */
const WINDOW_ELAPSED = 'chat_observation_window_elapsed'
