import { forgetMessage, moveMessage, writeMessage } from '../ledger/message-ledger'
import { messageIdOf, standingOf } from '../ledger/standing'
import type { PendingTurn } from '../records/pending-turns'
import type { ChatTarget } from './chat-target'
import type { TellTurnEnd } from './conversation-types'
import type { Errand, Errands } from './errands'
import type { ConversationInput } from './input'
import type { ConversationCore } from './state'
import { BACKGROUND_GENERATION_TOOLS, finishedSteps, WAITING_TOOL, withToolStep } from './tool-steps'

export type MessageOutcomes = ReturnType<typeof createMessageOutcomes>

interface OutcomeParts {
  errands: Errands
  target: ChatTarget
  input: Pick<ConversationInput, 'accept'>
  tellTurnEnd: TellTurnEnd
}

/** What follows once somebody has learned how far a message has come. The record is written before anything is shown. */
export function createMessageOutcomes(core: ConversationCore, parts: OutcomeParts) {
  const { state } = core
  const { errands, target, input, tellTurnEnd } = parts
  /** The message whose reply the user is waiting for. */
  let awaited: Errand | undefined

  function stopAwaiting(errand = awaited): void {
    if (awaited !== errand) return
    awaited = undefined
    state.isAIThinking = false
  }

  /** The page stops following the message; its record stays. */
  function letGo(errand: Errand): void {
    errands.detach(errand)
    stopAwaiting(errand)
    if (!errand.reply?.content) errands.showReply(errand, undefined)
    else errands.showReply(errand, { showThinking: false, streamSteps: [] })
  }

  function release({ turn }: Errand): void {
    if (state.pendingRequestId === turn.clientRequestId) state.pendingRequestId = null
  }

  function accept(errand: Errand, { keepsDeadline = false } = {}): void {
    if (!errands.isOpen(errand)) return
    if (standingOf(errand.turn) !== 'accepted') {
      errand.turn = moveMessage(errand.owner, errand.turn, 'accepted')
      errand.isAnnounced = false
      errands.touch()
    }
    if (errand.inputToken !== null && !keepsDeadline && errands.isForeground(errand)) input.accept(errand.inputToken)
  }

  function awaitReply(errand: Errand, { forMaterials = false, keepsDeadline = false } = {}): void {
    if (!errands.isOpen(errand)) return
    accept(errand, { keepsDeadline })
    errands.take(errand, forMaterials ? 'gathering' : 'answering')
    if (!errand.reply) errands.showReply(errand, {})
    if (!errands.isForeground(errand)) return
    awaited = errand
    state.isAIThinking = true
  }

  /** Only this phone has the message, and only a tap sends it again. */
  function keepUnsent(errand: Errand, errorCode?: string, changes: Partial<PendingTurn> = {}): void {
    if (!errands.isLive(errand)) return
    errand.turn = moveMessage(errand.owner, errand.turn, 'unsent', changes)
    errand.isAnnounced = false
    errands.take(errand, 'resting', errorCode)
    release(errand)
    letGo(errand)
  }

  function fail(errand: Errand, code?: string, lastSeq?: number): void {
    if (!errands.isOpen(errand)) return
    if (errands.isInOpenChat(errand)) target.advancePointer(lastSeq)
    if (code) {
      const { turn } = errand
      forgetMessage(errand.owner, turn)
      release(errand)
      if (turn.chatId) {
        tellTurnEnd({ messageId: messageIdOf(turn), medium: 'text', chatId: turn.chatId, outcome: 'failed' })
      }
    }
    errands.take(errand, code ? 'over' : 'lost', code)
    letGo(errand)
  }

  return {
    accept,
    awaitReply,
    keepUnsent,
    /** True when the message can't have left, and is kept as unsent. */
    keepIfUnsent(errand: Errand): boolean {
      const isHere = errands.isOpen(errand) && standingOf(errand.turn) === 'unsent'
      if (isHere) keepUnsent(errand)
      return isHere
    },
    /** With a code the turn is over. Without one nobody knows, and the user can ask again. */
    fail,
    letGo,
    stopAwaiting,
    awaited: (): Errand | undefined => awaited,
    /** The newest message of the user. */
    begin(errand: Errand): void {
      awaited = errand
      state.isAIThinking = false
      state.pendingRequestId = errand.turn.clientRequestId
    },
    /** The server goes on; the page has looked long enough. */
    pause(errand: Errand): void {
      if (!errands.isOpen(errand)) return
      if (standingOf(errand.turn) !== 'accepted') return fail(errand)
      errands.take(errand, 'paused')
      letGo(errand)
    },
    release,
    /** Nobody needs the message any more: its chat is gone, or the history has it. */
    forget(errand: Errand): void {
      forgetMessage(errand.owner, errand.turn)
      release(errand)
      stopAwaiting(errand)
      errands.drop(errand)
    },
    noteTool(errand: Errand, tool: string): void {
      const { createdAt, backgroundGenerationStartedAt } = errand.turn
      if (!BACKGROUND_GENERATION_TOOLS.includes(tool) || backgroundGenerationStartedAt !== undefined) return
      const startedAt = Math.max(createdAt, Date.now())
      errand.turn = writeMessage(errand.owner, { ...errand.turn, backgroundGenerationStartedAt: startedAt })
    },
    showTool(errand: Errand, tool: string): void {
      awaitReply(errand, { forMaterials: tool === WAITING_TOOL })
      if (tool === WAITING_TOOL || !errands.isForeground(errand)) return
      const streamSteps = withToolStep(errand.reply?.streamSteps ?? [], tool)
      errands.showReply(errand, { streamSteps, showStreamSteps: true, showThinking: true })
    },
    /** Nobody waits for the rest here: what has arrived stays. */
    closeReply(errand: Errand): void {
      const streamSteps = finishedSteps(errand.reply?.streamSteps)
      const closed = { streamSteps, stepsCollapsed: streamSteps.length > 0, showThinking: false }
      errands.showReply(errand, errand.reply?.content ? closed : undefined)
    },
  }
}
