import type { HistoryItem, ReplyItem } from '../api/chat-records'
import type { ChatDisplayMessage } from '../messages/display-message'
import { indexAfter, insertAt, patched, type Rows } from '../messages/row-list'

/** Moves a message and its replies to the place in the chat that the server has given them. */
export function placeTurn(rows: Rows, userId: string, eventId: string, replyId: string, seq: number): Rows {
  const isOfTurn = (row: ChatDisplayMessage): boolean =>
    row.id === userId || row.id === replyId || (row.role === 'assistant' && row.replyToUserMessageEventId === eventId)
  const group = rows.filter(isOfTurn)
  const others = rows.filter((row) => !isOfTurn(row))
  const userIndex = rows.findIndex(({ id }) => id === userId)
  // A message that was sent after this one and has no place yet stays below it.
  const nextUnplaced = others.findIndex(
    (row) => row.role === 'user' && row.seq === undefined && rows.indexOf(row) > userIndex,
  )
  const nextPlaced = indexAfter(others, seq)
  return insertAt(others, nextUnplaced < 0 ? nextPlaced : Math.min(nextUnplaced, nextPlaced), group)
}

export type ReplyChanges = Partial<ChatDisplayMessage>

/**
 * Puts the finished reply into the place of the one that was awaited. A turn can answer in several messages: then each
 * becomes a row, and what belongs to the whole turn stands at the last.
 */
export function placeReply(
  rows: Rows,
  placeholderId: string,
  { replyItems, ...changes }: ReplyChanges,
  toRows: (item: HistoryItem) => ChatDisplayMessage[],
): { rows: Rows; placed: Rows } {
  const index = rows.findIndex(({ id }) => id === placeholderId)
  const placeholder = rows[index]
  if (!placeholder) return { rows, placed: [] }
  const placed = replyItems ? rowsOfItems(replyItems, changes, placeholder, toRows) : [patched(placeholder, changes)]
  const seqs = new Set(placed.flatMap(({ seq }) => seq ?? []))
  const isReplaced = (row: ChatDisplayMessage): boolean =>
    row !== placeholder && row.role === 'assistant' && row.seq !== undefined && seqs.has(row.seq)
  return {
    rows: rows.flatMap((row) => {
      if (row === placeholder) return placed
      return isReplaced(row) ? [] : [row]
    }),
    placed,
  }
}

function rowsOfItems(
  items: readonly ReplyItem[],
  changes: ReplyChanges,
  placeholder: ChatDisplayMessage,
  toRows: (item: HistoryItem) => ChatDisplayMessage[],
): ChatDisplayMessage[] {
  const { content = '', seq: _seq, readAloudRef: _readAloudRef, ...ofTurn } = changes
  const { creationDeliveryState, creationAnswerState } = changes
  const spoken = items.filter(({ role, text }) => role === 'assistant' && text.trim())
  const placed = spoken.flatMap((item) =>
    toRows({ ...item, creationDeliveryState, creationAnswerState }).map((row) => ({
      ...row,
      ...(item === spoken.at(-1) && ofTurn),
      id: `seq-${item.seq}`,
      timestamp: Date.parse(item.createdAt) || placeholder.timestamp,
      showThinking: false,
    })),
  )
  // A turn without a word can still bring cards, or say what became of an answer.
  const notice = changes.creationAnswerNoticeRequestId ? content : ''
  if (placed.length > 0 || !(notice || changes.storyCards?.length)) return placed
  return [patched(placeholder, { ...ofTurn, content: notice, seq: undefined, readAloudRef: undefined })]
}
