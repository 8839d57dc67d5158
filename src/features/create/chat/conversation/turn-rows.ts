/*
 * Keeps the pair of rows for a text turn in `state.messages`. Row ids are derived from the turn,
 * so each call looks its row up afresh and no row is held here in between. `addReply` puts in an
 * empty reply row, `showText` and `showTool` patch it as the stream arrives, and `closeReply` or
 * `showStatus` settles it, removing it if no text has come. The user's row carries the status that
 * `turnStatusOf` works out from the turn, its entry and the current progress.
 */
import type { ReplyChunk } from '../stream/reply-stream-types'
import type { ChatDisplayMessage, TurnStatus } from '../messages/display-message'
import type { ChatTarget } from './chat-target'
import { replyRowId, userRowId } from './pending-rows'
import { insertBehind, patchRow, withoutRow } from './rows'
import type { ConversationCore } from './state'
import { finishedSteps, withToolStep } from './tool-steps'
import type { TurnEntries, TurnEntry } from './turn-entries'
import { turnStatusOf, type TurnProgress } from './turn-status'

export type TurnRows = ReturnType<typeof createTurnRows>

/** The two rows of a text turn: the user's, with its status, and the reply that is awaited. */
export function createTurnRows(core: ConversationCore, entries: TurnEntries, target: ChatTarget) {
  const { state, options } = core
  const rowOf = (id: string): ChatDisplayMessage | undefined => state.messages.find((row) => row.id === id)
  const replyRowOf = ({ turn }: TurnEntry): ChatDisplayMessage | undefined => rowOf(replyRowId(turn))

  const setStatus = ({ turn }: TurnEntry, status: TurnStatus | undefined): void => setStatusOf(userRowId(turn), status)

  function setStatusOf(id: string, status: TurnStatus | undefined): void {
    const row = rowOf(id)
    // An equal status leaves `state.messages` untouched. The comparison is by content, since
    // `turnStatusOf` builds a new object at each call.
    if (!row || JSON.stringify(row.status) === JSON.stringify(status)) return
    state.messages = patchRow(state.messages, row.id, { status })
  }

  function removeReply({ turn }: TurnEntry): void {
    state.messages = withoutRow(state.messages, replyRowId(turn))
  }

  /** Rows of a turn that isn't to be seen here. What the server has, and text that has arrived, stays. */
  function removeRows(entry: TurnEntry): void {
    const row = rowOf(userRowId(entry.turn))
    const isStored = row?.userMessageEventId !== undefined || row?.seq !== undefined
    // The user's row may meanwhile show the status of another attempt with its own request id.
    // Such a row has to stay when this attempt goes.
    const isOfOther = row?.status && row.status.requestId !== entry.turn.clientRequestId
    if (row && !isStored && !isOfOther) state.messages = withoutRow(state.messages, row.id)
    if (!replyRowOf(entry)?.content.trim()) removeReply(entry)
  }

  function showStatus(entry: TurnEntry, progress: TurnProgress = {}): void {
    const { turn } = entry
    // A turn of another chat is skipped, not removed, because the list on screen isn't its own. A
    // turn without a chat id goes on to the window check.
    if (turn.chatId !== null && !entries.isInOpenChat(entry)) return
    if (turn.isReturned || (turn.chatId === null && !target.belongsToWindow(turn))) return removeRows(entry)
    const reply = replyRowOf(entry)
    const hasReply = Boolean(reply?.content.trim())
    // Taken back is possible only if the delivery options offer `cancelReservedInput`. Without it,
    // a turn that is only reserved gets the ordinary open status.
    const facts = {
      turn,
      replyRowId: replyRowId(turn),
      hasReply,
      isStored: entry.userMessageEventId !== undefined || entry.messageSeq !== undefined,
      isAcknowledged: entry.isAcknowledged,
      isOnlyReserved: entry.isOnlyReserved && options.delivery.cancelReservedInput !== undefined,
    }
    setStatus(entry, turnStatusOf(facts, progress))
    // A reply of blanks counts as none and its row goes. With real text the row stays, but stops
    // looking as if more were coming.
    if (!hasReply) removeReply(entry)
    else state.messages = patchRow(state.messages, facts.replyRowId, { showThinking: false, streamSteps: [] })
  }

  /** Shows that a reply is coming. */
  function addReply(entry: TurnEntry): void {
    if (!entries.isInOpenChat(entry) || replyRowOf(entry)) return
    const id = replyRowId(entry.turn)
    const eventId = entry.userMessageEventId
    // History may already have brought the reply under its own id. The last row that answers this
    // event then takes the awaited id, so later chunks patch it and no second reply appears.
    // Without an event id nothing matches.
    const stored = state.messages.filter((row) => eventId && row.replyToUserMessageEventId === eventId).at(-1)
    if (stored) {
      state.messages = patchRow(state.messages, stored.id, { id })
      return
    }
    const reply: ChatDisplayMessage = {
      id,
      role: 'assistant',
      content: '',
      timestamp: entry.turn.createdAt,
      showThinking: true,
    }
    state.messages = insertBehind(state.messages, (row) => row.id === userRowId(entry.turn), [reply])
  }

  return {
    rowOf,
    replyRowOf,
    setStatus,
    setStatusOf,
    showStatus,
    addReply,
    removeReply,
    removeUser({ turn }: TurnEntry): void {
      state.messages = withoutRow(state.messages, userRowId(turn))
    },
    /** All that has arrived of the reply so far. */
    showText(entry: TurnEntry, { seq, text }: ReplyChunk): void {
      // The text replaces the content and isn't appended, so a chunk has to carry the whole reply
      // up to its `seq`.
      const changes = { content: text, seq, showThinking: true }
      state.messages = patchRow(state.messages, replyRowId(entry.turn), changes)
    },
    showTool(entry: TurnEntry, tool: string): void {
      const reply = replyRowOf(entry)
      if (!reply || !entries.isForeground(entry)) return
      const streamSteps = withToolStep(reply.streamSteps ?? [], tool)
      const changes = { streamSteps, showStreamSteps: true, showThinking: true }
      state.messages = patchRow(state.messages, reply.id, changes)
    },
    /** Nobody waits for the rest here: what has arrived stays, an empty row goes. */
    closeReply(entry: TurnEntry): void {
      const reply = replyRowOf(entry)
      if (!reply?.content) return removeReply(entry)
      const streamSteps = finishedSteps(reply.streamSteps)
      // Steps are folded only if there are any; an empty list leaves nothing to collapse.
      const changes = { streamSteps, stepsCollapsed: streamSteps.length > 0, showThinking: false }
      state.messages = patchRow(state.messages, reply.id, changes)
    },
  }
}
