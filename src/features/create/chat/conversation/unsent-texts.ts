import { pendingDraftKey, returnToComposer } from '../records/composer-draft'
import { listPendingTurns, removePendingTurn, savePendingTurn, type PendingTurn } from '../records/pending-turns'
import { runDetached } from '../requests/detached'
import { userRowId } from './pending-rows'
import type { ConversationCore } from './state'
import type { TurnEntries } from './turn-entries'
import type { TurnIntents } from './turn-intents'

const DAY_MS = 86_400_000
/** Until then the server may still tell of an attempt to send the same text. */
const FORGOTTEN_AFTER_MS = 7 * DAY_MS

const ageOf = ({ createdAt }: PendingTurn): number => Date.now() - createdAt

/**
 * Gives texts that were never sent back to the composer of their chat, when the page is left or after a crash: their rows go
 * with the page, and nobody else has them.
 */
export function createTextReturn(
  core: ConversationCore,
  { entries, intents }: { entries: TurnEntries; intents: TurnIntents },
): (isLeaving?: boolean) => void {
  const { state, options } = core

  function isGivenBack(turn: PendingTurn, isLeaving: boolean): boolean {
    const entry = entries.get(turn.clientRequestId)
    const isOnItsWay = entry !== undefined && !entry.isSettled
    const isShown = !isLeaving && state.messages.some(({ id }) => id === userRowId(turn))
    // A window that was closed doesn't come back for its texts.
    const isOfOther = turn.windowId !== options.windowScope?.windowId && ageOf(turn) < DAY_MS
    // Who buys points for it has it sent by itself.
    const waitsForPoints = options.waitsForPoints?.(turn.clientRequestId) === true
    return turn.state === 'not_sent' && !turn.isReturned && !(isOnItsWay || isShown || isOfOther || waitsForPoints)
  }

  /** The conversation may have moved on to another chat; the composer is still the same. */
  const isOfShownChat = (turn: PendingTurn): boolean =>
    intents.isHere(turn) || (turn.chatId !== null && turn.chatId === core.publicChatId())

  /** Null before the window has a chat: until then the texts are kept with their turns. */
  function draftKey(): string | null {
    const chatId = core.publicChatId()
    const target = options.windowScope?.read(state.owner)
    if (chatId || !target) return chatId
    return target.kind === 'chat' ? target.chatId : pendingDraftKey(target.conversationId)
  }

  return (isLeaving = false) => {
    const key = draftKey()
    if (!state.owner || !key) return
    const known = listPendingTurns(state.owner)
    for (const turn of known) {
      if (turn.isReturned && ageOf(turn) > FORGOTTEN_AFTER_MS) removePendingTurn(state.owner, turn.clientRequestId)
    }
    const turns = known.filter((turn) => isGivenBack(turn, isLeaving) && isOfShownChat(turn)).reverse()
    if (turns.length === 0) return
    // Several attempts of one message are one text.
    const texts = new Map(turns.map((turn) => [turn.logicalMessageId ?? turn.clientRequestId, turn.text]))
    returnToComposer(state.owner, key, [...texts.values()])
    for (const turn of turns) putAway(turn)
  }

  function putAway(turn: PendingTurn): void {
    const { chatId, clientRequestId: attemptId } = turn
    const returned = { ...turn, isReturned: true }
    savePendingTurn(state.owner, returned)
    const entry = entries.get(attemptId)
    if (entry) entries.putAway(entry, returned)
    state.messages = state.messages.filter((row) => {
      return row.id !== userRowId(turn) || row.seq !== undefined || row.userMessageEventId !== undefined
    })
    // No other phone shall offer to send it.
    if (chatId !== null) runDetached(() => options.delivery.cancelReservedInput?.({ chatId, attemptId }))
  }
}
