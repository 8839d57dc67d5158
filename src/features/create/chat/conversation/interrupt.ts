import { runDetached } from '../requests/detached'
import type { InterruptReason } from './conversation-types'
import type { ConversationInput } from './input'
import type { ConversationCore } from './state'
import type { TurnEntries } from './turn-entries'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

interface InterruptParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  input: ConversationInput
}

/** The page turns to something else. What can go on by itself does; what can't is left so that nothing is lost. */
export function createInterruption(core: ConversationCore, parts: InterruptParts): (reason?: InterruptReason) => void {
  const { state, options, requests } = core
  const { entries, rows, turns, input } = parts

  return (reason = 'stream-interrupt') => {
    if (reason === 'page-hide') for (const { handle } of entries.all()) handle?.suspendReconnect?.()
    state.interruptEpoch += 1
    for (const scope of ['chat-history', 'chat-resend', 'chat-observers']) requests.cancelScope(scope)

    const isAnswering = state.pendingRequestId !== null && turns.awaited() === undefined && reason !== 'dispose'
    if (!isAnswering) {
      const awaited = turns.awaited()
      for (const entry of entries.all()) if (entry.inputToken === state.inputToken) turns.settleNotSent(entry)
      input.renew()
      // The server goes on answering, and the reply goes on growing out of sight.
      if (state.pendingRequestId === null || reason === 'dispose') entries.all().forEach(entries.detach)
      if (awaited && turns.awaited() === awaited) {
        rows.closeReply(awaited)
        turns.clearAwaited()
      }
    }
    runDetached(() => options.autoRead?.interrupt(reason))
  }
}
