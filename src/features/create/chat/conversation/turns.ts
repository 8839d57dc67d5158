import type { MessageRequest, TurnResult } from '../api/chat-records'
import type { TurnStatus } from '../messages/display-message'
import { removePendingTurn, type PendingTurn } from '../records/pending-turns'
import type { ChatTarget } from './chat-target'
import type { ConversationInput } from './input'
import { replyRowId, userRowId } from './pending-rows'
import type { ConversationCore } from './state'
import { BACKGROUND_GENERATION_TOOLS, WAITING_TOOL } from './tool-steps'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnRows } from './turn-rows'
import { WAITING_FOR_MATERIALS_LABEL, WAITING_LABEL } from './turn-status'

export type ConversationTurns = ReturnType<typeof createConversationTurns>

interface TurnParts {
  entries: TurnEntries
  rows: TurnRows
  target: ChatTarget
  input: Pick<ConversationInput, 'accept'>
}

/**
 * The life of a text turn: entered, accepted by the server, answered; or left unsent, failed, paused. Each step changes the
 * journal's record and the rows together, so that what the user sees is always what a restart would find.
 */
export function createConversationTurns(core: ConversationCore, { entries, rows, target, input }: TurnParts) {
  const { state } = core
  /** The turn whose reply the user is waiting for. */
  let awaited: TurnEntry | undefined

  function clearAwaited(entry = awaited): void {
    if (awaited !== entry) return
    awaited = undefined
    state.isAIThinking = false
  }

  function release({ turn }: TurnEntry): void {
    if (state.pendingRequestId === turn.clientRequestId) state.pendingRequestId = null
  }

  function accept(entry: TurnEntry, { keepsDeadline = false } = {}): void {
    if (!entries.isOpen(entry)) return
    if (!entry.turn.streamPostAccepted) entries.change(entry, { streamPostAttempted: true, streamPostAccepted: true })
    entry.hasFailed = false
    if (entry.inputToken !== null && !keepsDeadline && entries.isForeground(entry)) input.accept(entry.inputToken)
  }

  /** While somebody looks for the turn: from now on its row says that the server has it. */
  function acceptObserved(entry: TurnEntry): void {
    accept(entry)
    const { status } = rows.rowOf(userRowId(entry.turn)) ?? {}
    if (status?.requestId !== entry.turn.clientRequestId) return
    if (status.unconfirmedSend || status.kind === 'sending') rows.showStatus(entry, { isObserving: true })
  }

  function showWaiting(entry: TurnEntry, { forMaterials = false, keepsDeadline = false } = {}): void {
    if (!entries.isOpen(entry)) return
    accept(entry, { keepsDeadline })
    const isForeground = entries.isForeground(entry)
    // The reply's own row says enough while somebody waits for it.
    rows.setStatus(entry, isForeground && !forMaterials ? undefined : waitingStatus(entry.turn, forMaterials))
    rows.addReply(entry)
    if (!isForeground) return
    awaited = entry
    state.isAIThinking = true
  }

  function settle(entry: TurnEntry): void {
    entry.isSettled = true
    entries.detach(entry)
    release(entry)
    clearAwaited(entry)
  }

  /** True when the turn can't have reached the server, and is now kept as unsent. */
  function settleNotSent(entry: TurnEntry): boolean {
    const { turn, postAttempted, inputToken } = entry
    const wasNeverPosted = !postAttempted && turn.streamPostAttempted === false
    if (!entries.isOpen(entry) || !(turn.serverUnexecuted || wasNeverPosted)) return false
    // A record from an earlier visit may be older than what has happened: only the server knows.
    if (inputToken === null && turn.state !== 'not_sent') return false
    entries.change(entry, { state: 'not_sent' })
    entry.hasFailed = false
    settle(entry)
    rows.showStatus(entry)
    return true
  }

  /** With a code the turn is over. Without one nobody knows, and the user can ask again. */
  function fail(entry: TurnEntry, code?: string, lastSeq?: number): void {
    if (!entries.isOpen(entry)) return
    entry.hasFailed = true
    if (entries.isInOpenChat(entry)) target.advancePointer(lastSeq)
    if (code) removePendingTurn(entry.owner, entry.turn.clientRequestId)
    rows.showStatus(entry, { errorCode: code, canReload: !code })
    if (code) settle(entry)
    else letGo(entry)
  }

  /** The page stops following the turn; the journal keeps it. */
  function letGo(entry: TurnEntry): void {
    entries.detach(entry)
    clearAwaited(entry)
  }

  return {
    acceptObserved,
    showWaiting,
    settleNotSent,
    fail,
    letGo,
    clearAwaited,
    awaited: (): TurnEntry | undefined => awaited,
    /** The newest turn of the user. */
    await(entry: TurnEntry): void {
      awaited = entry
      state.isAIThinking = false
      state.pendingRequestId = entry.turn.clientRequestId
    },
    /** The server has refused the message. It stays on the phone, and can be sent again. */
    refuse(entry: TurnEntry, code: string): void {
      if (!entries.isOpen(entry)) return
      entries.change(entry, { state: 'not_sent', serverUnexecuted: true })
      settle(entry)
      rows.showStatus(entry, { errorCode: code })
    },
    /** The server has given the reservation up: what was posted under it can't arrive any more. */
    markFenced(entry: TurnEntry): void {
      entries.keep(entry, { state: 'not_sent', serverUnexecuted: true })
      entry.isOnlyReserved = false
      settleNotSent(entry)
    },
    /** The server has never heard of the turn. Whether it can be sent again depends on whether it ever left the phone. */
    takeBack(entry: TurnEntry): void {
      const isStillHere = !entry.postAttempted && entry.turn.streamPostAttempted === false
      if (!isStillHere) return fail(entry)
      entry.turn = { ...entry.turn, state: 'not_sent' }
      settleNotSent(entry)
    },
    /** The server goes on; the page has looked long enough. */
    pause(entry: TurnEntry): void {
      if (!entries.isOpen(entry)) return
      if (!entry.turn.streamPostAccepted) return fail(entry)
      entry.hasFailed = false
      rows.showStatus(entry, { canReload: true, isPaused: true })
      letGo(entry)
    },
    /** The reply is there. */
    finish(entry: TurnEntry, receipt: TurnResult): void {
      entry.hasFailed = false
      entry.receipt = receipt
      entry.isSettled = true
      release(entry)
      state.historyRevision += 1
      removePendingTurn(entry.owner, entry.turn.clientRequestId)
    },
    /** The request is no more: another attempt has taken its place. */
    forget(owner: string, clientRequestId: string): void {
      removePendingTurn(owner, clientRequestId)
      const entry = entries.get(clientRequestId)
      if (entry?.owner !== owner) return
      settle(entry)
      entries.drop(entry)
    },
    noteTool(entry: TurnEntry, tool: string): void {
      const { createdAt, backgroundGenerationStartedAt } = entry.turn
      if (!BACKGROUND_GENERATION_TOOLS.includes(tool) || backgroundGenerationStartedAt !== undefined) return
      entries.change(entry, { backgroundGenerationStartedAt: Math.max(createdAt, Date.now()) })
    },
    showTool(entry: TurnEntry, tool: string): void {
      showWaiting(entry, { forMaterials: tool === WAITING_TOOL })
      if (tool !== WAITING_TOOL) rows.showTool(entry, tool)
    },
    /** True when the server says that it never began the turn. */
    markUnexecuted(entry: TurnEntry, request: MessageRequest): boolean {
      const unexecuted = unexecutedTurn(entry.turn, request)
      entry.turn = unexecuted ?? entry.turn
      return unexecuted !== null
    },
  }
}

/** Such a turn can be sent again, unless the server says otherwise. */
function unexecutedTurn(turn: PendingTurn, request: MessageRequest): PendingTurn | null {
  const { found, outcome, turnComplete, executionStarted, error, retryAllowed } = request
  if (!found || outcome !== 'failed' || !turnComplete || executionStarted !== false) return null
  const isScopeChanged =
    turn.inputScopeChanged || [error, request.retryBlockedReason].includes('creation_input_scope_changed')
  const blockedBy = isScopeChanged ? 'creation_input_scope_changed' : 'creation_input_retry_unavailable'
  return {
    ...turn,
    state: 'not_sent',
    serverUnexecuted: true,
    ...(isScopeChanged && { inputScopeChanged: true }),
    retryBlockedReason: turn.retryBlockedReason ?? (retryAllowed && !isScopeChanged ? undefined : blockedBy),
  }
}

const waitingStatus = (turn: PendingTurn, forMaterials: boolean): TurnStatus => ({
  kind: 'waiting',
  requestId: turn.clientRequestId,
  replyMessageId: replyRowId(turn),
  label: forMaterials ? WAITING_FOR_MATERIALS_LABEL : WAITING_LABEL,
  busy: false,
})
