/*
 * Opens the stream of a reply and shows the text as it grows, until the stream finishes, fails or
 * falls silent. Chunks pass through a small collector that joins them and updates the row at
 * intervals. A finished reply goes to finishTurn, while silence and unclear errors are handed to
 * observe, which finds out what became of the turn. Events count only while the errand is
 * connected and open; those for reading aloud have a condition of their own.
 */
import { markdownOf } from '../messages/assistant-replies'
import type { ChatStreamError, ReplyChunk, ReplyStreamRequest } from '../stream/reply-stream-types'
import { runDetached } from '../requests/detached'
import { turnFailureCode } from './chat-errors'
import type { FinishTurn } from './finish'
import type { ObserveMessage } from './observe'
import type { ConversationCore } from './state'
import type { Errand, Errands } from './errands'
import type { MessageOutcomes } from './outcomes'

const LONGEST_SILENCE_MS = 30_000
/** Faster than this nobody reads, and every change of the list costs a phone's time. */
const SHOW_INTERVAL_MS = 50

interface ReplyParts {
  errands: Errands
  outcomes: MessageOutcomes
  finishTurn: FinishTurn
  observe: ObserveMessage
}

/** Shows a reply while it is being written. */
export function createReplyReading(core: ConversationCore, parts: ReplyParts) {
  const { delivery, autoRead } = core.options
  const { errands, outcomes, finishTurn, observe } = parts

  return function readReply(errand: Errand, request: ReplyStreamRequest): void {
    const isConnected = errands.connect(errand)
    const isAwaited = (): boolean => isConnected() && errands.isOpen(errand)
    const text = collectText(({ text: content, seq }) =>
      errands.showReply(errand, { content, seq, ...markdownOf(content) }),
    )
    let watchdog: ReturnType<typeof setTimeout> | undefined
    let hasBegun = false

    // Restarted by every chunk and tool event. After 30 seconds without either, the turn is handed
    // to observe, provided that it is still awaited.
    const waitForMore = (): void => {
      clearTimeout(watchdog)
      watchdog = setTimeout(() => {
        if (isAwaited()) void observe(errand)
      }, LONGEST_SILENCE_MS)
    }

    function takeChunk(chunk: ReplyChunk): void {
      if (!isAwaited()) return
      hasBegun = true
      waitForMore()
      outcomes.awaitReply(errand)
      text.add(chunk)
    }

    // The text gathered so far is shown first, whatever follows. A failed sign-in recovery pauses
    // the errand. A terminal error with a known code fails it only if a chunk or tool has arrived;
    // the same error before that goes to observe.
    function takeError(error: ChatStreamError): void {
      if (!isAwaited()) return
      text.flush()
      const code = turnFailureCode(error)
      if (error.authRecoveryFailed) outcomes.pause(errand)
      // What the server has never begun can be sent again. Only the server knows.
      else if (code && error.terminal && hasBegun) outcomes.fail(errand, code, error.lastSeq)
      else void observe(errand)
    }

    const { generation } = errand.autoRead
    // Audio events are passed on once the errand's step is 'over', so the isAwaited test of the
    // other handlers is not used for them.
    const isHeard = (): boolean => isConnected() && errand.step === 'over' && errands.isForeground(errand)
    const stream = delivery.openStream(request, {
      onChunk: takeChunk,
      onTool({ name }) {
        if (!isAwaited()) return
        // A tool counts as a beginning too, so a terminal error after it can fail the turn
        // although no text has come.
        hasBegun = true
        waitForMore()
        outcomes.noteTool(errand, name)
        outcomes.showTool(errand, name)
      },
      onDone(result) {
        if (!isAwaited()) return
        // Up to 50 ms of text may still wait in the collector and has to be shown before the turn
        // is finished.
        text.flush()
        finishTurn(errand, result)
      },
      onTtsReady: (event) => isHeard() && runDetached(() => autoRead?.onReady(event, generation)),
      onTtsError: (event) => isHeard() && runDetached(() => autoRead?.onError(event, generation)),
      onError: takeError,
    })
    // It may be over already.
    if (!isAwaited()) return stream.close()
    // Started before the first chunk, so a stream that never says anything is noticed as well.
    waitForMore()
    errands.hold(errand, {
      close() {
        clearTimeout(watchdog)
        text.flush()
        stream.close()
      },
      suspendReconnect: () => stream.suspendReconnect(),
    })
  }
}

/** Gathers what arrives, and shows all of it at once a few times a second. */
function collectText(show: (reply: ReplyChunk) => void) {
  let text = ''
  let seq = 0
  let shown = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  // Clearing the timer variable lets the next chunk start a new one. Without new text nothing is
  // shown, so calling this repeatedly costs no update.
  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (text === shown) return
    shown = text
    show({ seq, text })
  }

  return {
    flush,
    add(chunk: ReplyChunk): void {
      text += chunk.text
      seq = chunk.seq
      // A running timer is kept, not restarted, or a steady flow would put off the display
      // forever. Chunks at 0, 20 and 40 ms appear together at about 50 ms, with the seq of the
      // third.
      timer ??= setTimeout(flush, SHOW_INTERVAL_MS)
    },
  }
}
