import { dropWaitingTurns } from '../../billing/points-continuation'
import { runDetached } from '../requests/detached'
import type { ObserveTurn } from './observe'
import type { ConversationCore } from './state'
import type { TurnEntries } from './turn-entries'
import type { TurnRows } from './turn-rows'
import type { ConversationTurns } from './turns'

interface InputEndParts {
  entries: TurnEntries
  rows: TurnRows
  turns: ConversationTurns
  observeTurn: ObserveTurn
}

/** What becomes of the texts of an input when its time is over, or when the next one begins. */
export function createInputEnds(core: ConversationCore, { entries, rows, turns, observeTurn }: InputEndParts) {
  const { state, options } = core
  const openTurnsOf = (token: number) =>
    entries.all().filter((entry) => entry.inputToken === token && entries.isOpen(entry))

  return {
    beforeInput(): void {
      const awaited = turns.awaited()
      if (awaited) turns.settleNotSent(awaited)
      turns.clearAwaited()
      state.pendingRequestId = null
      // What waits for points would leave after something newer.
      const chatId = core.chatId()
      if (chatId) dropWaitingTurns(state.owner, chatId)
      runDetached(() => options.autoRead?.interrupt('send'))
    },
    /** The composer is free again. The text is either unsent, or its state is looked for. */
    onExpired(token: number): void {
      const [entry] = openTurnsOf(token)
      if (entry && !turns.settleNotSent(entry)) {
        const isLost = entry.postAttempted && !entry.observation && !entry.hasFailed
        entry.hasFailed = true
        rows.showStatus(entry, { canReload: true })
        if (isLost) void observeTurn(entry)
      }
      if (token === state.inputToken) turns.clearAwaited()
    },
    onIdle: (token: number): boolean => openTurnsOf(token).map(turns.settleNotSent).includes(true),
  }
}
