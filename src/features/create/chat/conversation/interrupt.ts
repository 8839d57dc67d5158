import { dropWaitingTurns } from '../../billing/points-continuation'
import { messageIdOf } from '../ledger/standing'
import { runDetached } from '../requests/detached'
import type { InterruptReason } from './conversation-types'
import type { Errand, Errands } from './errands'
import type { ConversationInput, InputListeners } from './input'
import type { ObserveMessage } from './observe'
import type { MessageOutcomes } from './outcomes'
import type { ConversationCore } from './state'

interface EndParts {
  errands: Errands
  outcomes: MessageOutcomes
  observe: ObserveMessage
}

/** What becomes of the texts of an input when its time is over, or when the next one begins. */
export function createInputEnds(core: ConversationCore, { errands, outcomes, observe }: EndParts): InputListeners {
  const { state, options } = core
  const openOf = (token: number): Errand[] =>
    errands.all().filter((errand) => errand.inputToken === token && errands.isOpen(errand))

  return {
    beforeInput() {
      const awaited = outcomes.awaited()
      if (awaited) outcomes.keepIfUnsent(awaited)
      outcomes.stopAwaiting()
      state.pendingRequestId = null
      // What waits for points would leave after something newer, unless that is itself.
      const resent = errands.all().filter(({ isRepeating }) => isRepeating)
      const isResent = (id: string): boolean =>
        resent.some(({ turn }) => [turn.clientRequestId, messageIdOf(turn)].includes(id))
      dropWaitingTurns(state.owner, { isInTalk: core.isInTalk, isResent })
      runDetached(() => options.autoRead?.interrupt('send'))
    },
    /** The composer is free again. The text is either unsent, or its state is looked for. */
    onExpired(token) {
      const [errand] = openOf(token)
      if (errand && !outcomes.keepIfUnsent(errand)) {
        const isUnwatched = !errand.observation && errand.step !== 'lost'
        errands.take(errand, 'lost')
        if (isUnwatched) void observe(errand)
      }
      if (token === state.inputToken) outcomes.stopAwaiting()
    },
    onIdle: (token) => openOf(token).map(outcomes.keepIfUnsent).includes(true),
  }
}

interface InterruptParts extends Pick<EndParts, 'errands' | 'outcomes'> {
  input: ConversationInput
}

/** The page turns to something else. What can go on by itself does; what can't is left so that nothing is lost. */
export function createInterruption(core: ConversationCore, parts: InterruptParts): (reason?: InterruptReason) => void {
  const { state, options, requests } = core
  const { errands, outcomes, input } = parts

  return (reason = 'stream-interrupt') => {
    if (reason === 'page-hide') for (const { handle } of errands.all()) handle?.suspendReconnect?.()
    state.interruptEpoch += 1
    for (const scope of ['chat-history', 'chat-resend', 'chat-observers']) requests.cancelScope(scope)

    const awaited = outcomes.awaited()
    const isAnswering = state.pendingRequestId !== null && !awaited && reason !== 'dispose'
    if (!isAnswering) {
      for (const errand of errands.all()) if (errand.inputToken === state.inputToken) outcomes.keepIfUnsent(errand)
      input.renew()
      // The server goes on answering, and the reply goes on growing out of sight.
      if (state.pendingRequestId === null || reason === 'dispose') errands.all().forEach(errands.detach)
      if (awaited && outcomes.awaited() === awaited) {
        outcomes.closeReply(awaited)
        outcomes.stopAwaiting()
      }
    }
    runDetached(() => options.autoRead?.interrupt(reason))
  }
}
