import type { ChatStreamError, ReplyChunk, ReplyStreamRequest } from '../stream/reply-stream-types'
import { runDetached } from '../requests/detached'
import { turnFailureCode } from './chat-errors'
import type { FinishTurn } from './finish'
import type { ObserveTurn } from './observe'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

const LONGEST_SILENCE_MS = 30_000
/** Faster than this nobody reads, and every change of the list costs a phone's time. */
const SHOW_INTERVAL_MS = 50

interface ReplyParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  finishTurn: FinishTurn
  observeTurn: ObserveTurn
}

/** Shows a reply while it is being written. */
export function createReplyReading(core: ConversationCore, parts: ReplyParts) {
  const { delivery, autoRead } = core.options
  const { entries, rows, turns, finishTurn, observeTurn } = parts

  return function readReply(entry: TurnEntry, request: ReplyStreamRequest): void {
    const isConnected = entries.connect(entry)
    const isAwaited = (): boolean => isConnected() && !entry.isSettled
    const text = collectText((chunk) => rows.showText(entry, chunk))
    let watchdog: ReturnType<typeof setTimeout> | undefined

    const waitForMore = (): void => {
      clearTimeout(watchdog)
      watchdog = setTimeout(() => {
        if (isAwaited()) void observeTurn(entry)
      }, LONGEST_SILENCE_MS)
    }

    function takeChunk(chunk: ReplyChunk): void {
      if (!isAwaited()) return
      waitForMore()
      if (chunk.seq <= (entry.replySeq ?? 0)) return text.goOnFrom(rows.replyRowOf(entry)?.content ?? '')
      turns.showWaiting(entry)
      text.add(chunk)
    }

    function takeError(error: ChatStreamError): void {
      if (!isAwaited()) return
      text.flush()
      const code = turnFailureCode(error)
      if (error.authRecoveryFailed) turns.pause(entry)
      else if (code && error.terminal) turns.fail(entry, code, error.lastSeq)
      else void observeTurn(entry)
    }

    const { generation } = entry.autoRead
    const isHeard = (): boolean => isConnected() && entry.isSettled && entries.isForeground(entry)
    const stream = delivery.openStream(request, {
      onChunk: takeChunk,
      onTool({ name }) {
        if (!isAwaited()) return
        waitForMore()
        turns.noteTool(entry, name)
        turns.showTool(entry, name)
      },
      onDone(result) {
        if (!isAwaited()) return
        text.flush()
        finishTurn(entry, result)
      },
      onTtsReady: (event) => isHeard() && runDetached(() => autoRead?.onReady(event, generation)),
      onTtsError: (event) => isHeard() && runDetached(() => autoRead?.onError(event, generation)),
      onError: takeError,
    })
    // It may be over already.
    if (!isAwaited()) return stream.close()
    waitForMore()
    entries.hold(entry, {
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
      timer ??= setTimeout(flush, SHOW_INTERVAL_MS)
    },
    /** The history has brought this much already. */
    goOnFrom(known: string): void {
      text = known
      shown = known
    },
  }
}
