import type { MessagePage } from '../api/chat-records'
import type { ChatPointer } from '../records/chat-pointer'
import {
  findPendingTurn,
  listPendingTurns,
  removePendingTurn,
  savePendingTurn,
  type PendingTurn,
} from '../records/pending-turns'
import { runDetached } from '../requests/detached'
import type { ChatTarget } from './chat-target'
import { isDiscoveredTurn, mergePendingTurns, type PlacedTurn } from './pending-rows'
import type { Rows } from './rows'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { TurnRows } from './turn-rows'

const FORGOTTEN_AFTER_MS = 7 * 86_400_000

export type TurnJournal = ReturnType<typeof createTurnJournal>

/** Brings the unfinished turns that the phone remembers back into the page. */
export function createTurnJournal(
  core: ConversationCore,
  { entries, rows, target }: { entries: TurnEntries; rows: TurnRows; target: ChatTarget },
) {
  const { state, options } = core

  /** The server's list of inputs decides about turns that came from it. */
  const isUndecided = (turn: PendingTurn): boolean =>
    options.delivery.fetchInputIntents !== undefined &&
    isDiscoveredTurn(turn) &&
    !turn.streamPostAccepted &&
    turn.state === undefined

  const isHere = (turn: PendingTurn, chatId: string | null, pointer = state.pointer): boolean =>
    turn.chatId === null ? turn.state === 'not_sent' && target.belongsToWindow(turn, pointer) : turn.chatId === chatId

  /** The turns that may still get an answer, newest first. */
  const openTurns = (): PendingTurn[] =>
    listPendingTurns(state.owner).filter((turn) => turn.state !== 'not_sent' && !isUndecided(turn))

  /** Texts that only this phone has. Earlier versions gave some of them back to the composer: those aren't shown. */
  const unsentTurns = (): PendingTurn[] =>
    listPendingTurns(state.owner).filter((turn) => turn.state === 'not_sent' && !turn.isReturned)

  function placedTurns(chatId: string, pointer = state.pointer): PlacedTurn[] {
    const known = entries
      .all()
      .map(({ turn }) => turn)
      .filter((turn) => isHere(turn, chatId, pointer) && !turn.isReturned)
    const journalled = [...openTurns(), ...unsentTurns()].filter((turn) => isHere(turn, chatId, pointer))
    const ids = new Set(known.map(({ clientRequestId }) => clientRequestId))
    return [...known, ...journalled.filter(({ clientRequestId }) => !ids.has(clientRequestId))].map(placed)
  }

  function placed(turn: PendingTurn): PlacedTurn {
    const entry = entries.get(turn.clientRequestId)
    const { receipt } = entry ?? {}
    return {
      turn,
      isLive: entry !== undefined && !entry.isSettled,
      userMessageEventId: receipt?.userMessageEventId ?? entry?.userMessageEventId,
      messageSeq: receipt?.messageSeq,
      publicMessageSeq: receipt?.publicMessageSeq,
    }
  }

  /** The history's rows with the unfinished turns among them. */
  function withPendingTurns(history: Rows, chatId: string, pointer = state.pointer): Rows {
    const merged = mergePendingTurns(history, state.messages, placedTurns(chatId, pointer))
    for (const [clientRequestId, inHistory] of merged.found) entries.learn(clientRequestId, inHistory)
    return merged.rows
  }

  /** The page's record of a turn from the journal, made when it is met first. */
  function enter(turn: PendingTurn): TurnEntry {
    const known = entries.get(turn.clientRequestId)
    if (known?.owner === state.owner) return known
    const entry = entries.add({
      owner: state.owner,
      turn: { ...turn },
      inputToken: null,
      observationToken: state.inputToken,
      autoRead: { autoRead: false, generation: 0 },
      postAttempted: turn.streamPostAttempted === true,
      isSettled: false,
      isAcknowledged: false,
      isOnlyReserved: false,
      hasFailed: false,
      isReported: false,
    })
    const chatId = core.chatId()
    if (chatId === null || !isHere(turn, chatId)) return entry
    state.messages = withPendingTurns(state.messages, chatId)
    // The history may hold the answer already; then there is nothing to ask for.
    const isAnswered = state.messages.some((row) => {
      return row.replyToUserMessageEventId !== undefined && row.replyToUserMessageEventId === entry.userMessageEventId
    })
    if (!isAnswered) rows.showStatus(entry, { canReload: true, isPaused: true })
    return entry
  }

  /** A turn that waits for the interview's material, and that this phone may never have heard of. */
  function adoptPendingRequest({ pendingAssetRequest, items }: MessagePage, chatId: string): PendingTurn | null {
    const { status, clientRequestId, text, afterSeq = -1, createdAt = '' } = pendingAssetRequest ?? {}
    const timestamp = Date.parse(createdAt)
    if (status !== 'waiting_materials' || !clientRequestId || !text || afterSeq < 0 || !timestamp) return null
    const isKnown =
      items.some((item) => item.role === 'user' && item.inputAttemptId === clientRequestId) ||
      findPendingTurn(state.owner, clientRequestId) !== null
    const turn: PendingTurn = {
      chatId,
      clientRequestId,
      text,
      afterSeq,
      createdAt: timestamp,
      state: 'ready',
      streamPostAttempted: true,
      streamPostAccepted: true,
    }
    return !isKnown && savePendingTurn(state.owner, turn) ? turn : null
  }

  function rewrite(turn: PendingTurn, changes: Partial<PendingTurn>): void {
    const { clientRequestId } = turn
    const rewritten = { ...turn, ...changes }
    // The records let nobody move a message, so it is written anew.
    removePendingTurn(state.owner, clientRequestId)
    savePendingTurn(state.owner, rewritten)
    const entry = entries.get(clientRequestId)
    if (entry) entry.turn = rewritten
  }

  /** What was written before there was a chat belongs to it from now on. */
  function bindUnsent(pointer: ChatPointer): void {
    const { chatId, lastSeq: afterSeq } = pointer
    for (const turn of unsentTurns()) {
      if (turn.chatId === null && isHere(turn, chatId, pointer)) rewrite(turn, { chatId, afterSeq })
    }
  }

  /** A new conversation that never got a chat, and in which words of this window wait. */
  const findUnsentConversation = (): string | undefined =>
    unsentTurns()
      .filter(({ chatId, windowId }) => chatId === null && windowId === options.windowScope?.windowId)
      .flatMap(({ inputTarget }) => (inputTarget?.kind === 'new' ? inputTarget.conversationId : []))[0]

  /** The talk has gone on in another chat. What was never sent goes along, as a word to whoever speaks there. */
  function moveUnsent(fromChatId: string, { chatId, lastSeq }: ChatPointer): void {
    for (const turn of unsentTurns().filter((one) => one.chatId === fromChatId)) {
      const { clientRequestId: attemptId } = turn
      rewrite(turn, {
        chatId,
        afterSeq: lastSeq,
        loopAnswer: undefined,
        creationDiscussion: undefined,
        creationDeliveryRef: undefined,
        architectInvitationId: undefined,
        streamPath: undefined,
      })
      // Nobody shall send it from where it was.
      runDetached(() => options.delivery.cancelReservedInput?.({ chatId: fromChatId, attemptId }))
    }
  }

  /** What earlier versions gave back to the composer only keeps the server's list from bringing it once more. */
  function forgetReturned(): void {
    for (const turn of listPendingTurns(state.owner)) {
      const isOld = Date.now() - turn.createdAt > FORGOTTEN_AFTER_MS
      if (turn.isReturned && isOld) removePendingTurn(state.owner, turn.clientRequestId)
    }
  }

  return {
    adoptPendingRequest,
    openTurns,
    unsentTurns,
    isUndecided,
    isHere,
    withPendingTurns,
    enter,
    moveUnsent,
    bindUnsent,
    findUnsentConversation,
    forgetReturned,
  }
}
