import type { MessagePage } from '../api/chat-records'
import type { WelcomeMessage } from '../history/welcome-message'
import { markdownOf } from '../messages/assistant-replies'
import type { ChatDisplayMessage } from '../messages/display-message'

// How the list of a chat is built. Nothing here changes a list or a row: rows that stay as they are keep their identity,
// so only what has changed is drawn again.

export type Rows = readonly ChatDisplayMessage[]

/** The same list when there is no such row. */
export function patchRow(rows: Rows, id: string, changes: Partial<ChatDisplayMessage>): Rows {
  const row = rows.find((one) => one.id === id)
  return row ? replaceRow(rows, row, patched(row, changes)) : rows
}

// Older phones lack the array methods that do the same.

export const replaceRow = (rows: Rows, row: ChatDisplayMessage, next: ChatDisplayMessage): ChatDisplayMessage[] =>
  rows.map((one) => (one === row ? next : one))

export const insertAt = (rows: Rows, index: number, added: Rows): ChatDisplayMessage[] => [
  ...rows.slice(0, index),
  ...added,
  ...rows.slice(index),
]

export function patched(row: ChatDisplayMessage, changes: Partial<ChatDisplayMessage>): ChatDisplayMessage {
  if (changes.content === undefined || changes.content === row.content) return { ...row, ...changes }
  const { markdownNodes: _markdownNodes, ...plain } = row
  return { ...plain, ...changes, ...markdownOf(changes.content) }
}

export const withoutRow = (rows: Rows, id: string): Rows =>
  rows.some((row) => row.id === id) ? rows.filter((row) => row.id !== id) : rows

/** Puts each row before the first one that comes later in the chat. */
export function insertBySeq(rows: Rows, added: Rows): ChatDisplayMessage[] {
  const result = [...rows]
  for (const row of added) result.splice(indexAfter(result, row.seq), 0, row)
  return result
}

/** Where something belongs that follows the message `after`: before the first later one, or at the end. */
export function indexAfter(rows: Rows, after: number | undefined): number {
  const index = after === undefined ? -1 : rows.findIndex(({ seq }) => seq !== undefined && seq > after)
  return index < 0 ? rows.length : index
}

export function insertBehind(rows: Rows, isAnchor: (row: ChatDisplayMessage) => boolean, added: Rows): Rows {
  const anchor = rows.findIndex(isAnchor)
  return insertAt(rows, anchor < 0 ? rows.length : anchor + 1, added)
}

/** Rows that say the same as before stay the same records, so that nothing is drawn again for them. */
export function keepUnchanged(rows: Rows, previous: Rows): Rows {
  const before = new Map(previous.map((row) => [row.id, row]))
  return rows.map((row) => {
    const known = before.get(row.id)
    const isSame = known === row || JSON.stringify(known) === JSON.stringify(row)
    return known && isSame ? known : row
  })
}

/** A local row that only says that a text wasn't sent. */
export const isUnsentRow = ({ role, seq, userMessageEventId, status }: ChatDisplayMessage): boolean =>
  role === 'user' && seq === undefined && !userMessageEventId && status?.kind === 'not-sent'

/** A delivery can be told of in several items; its first row stays. */
export function dedupeDeliveryEntries(rows: Rows): ChatDisplayMessage[] {
  const known = new Set<string>()
  return rows.filter(({ creationDelivery }) => {
    const id = creationDelivery?.deliveryId.trim()
    if (!id) return true
    const isNew = !known.has(id)
    known.add(id)
    return isNew
  })
}

/** The server doesn't keep what it said about an answer, so such a row is carried over. */
export function keepAnswerNotices(rows: Rows, previous: Rows): ChatDisplayMessage[] {
  const notices = previous.filter((row) => row.creationAnswerNoticeRequestId && !row.creationDelivery)
  return notices.reduce<ChatDisplayMessage[]>(
    (list, notice) => {
      const shown = list.find(({ id, seq }) => id === notice.id || (seq !== undefined && seq === notice.seq))
      if (!shown) return insertBySeq(list, [notice])
      return shown.role === 'assistant' && !shown.content.trim() ? replaceRow(list, shown, notice) : list
    },
    [...rows],
  )
}

/**
 * The newest page takes the place of all that it covers. `newest` are its items as rows. When messages are missing between
 * it and the list, because more of them have come from another phone than a page holds, only the page can be shown.
 */
export function mergeLatestPage(
  rows: Rows,
  { items, hasOlder }: MessagePage,
  newest: Rows,
  readThrough: number,
): ChatDisplayMessage[] {
  const first = items[0]?.seq
  if (first === undefined) return [...rows]
  const leavesGap = hasOlder === true && first > readThrough + 1
  const older = leavesGap ? [] : rows.filter(({ seq }) => seq !== undefined && seq < first)
  return keepAnswerNotices(dedupeDeliveryEntries([...older, ...newest]), rows)
}

/** The welcome stands above the chat's first message. */
export function withWelcomeEntry(rows: Rows, welcome: WelcomeMessage | null): ChatDisplayMessage[] {
  const others = rows.filter(({ kind }) => kind !== 'welcome')
  return welcome ? [welcomeRow(welcome), ...others] : others
}

export const welcomeRow = ({ id, text, createdAt }: WelcomeMessage): ChatDisplayMessage => ({
  id: `welcome:${id}`,
  kind: 'welcome',
  role: 'assistant',
  content: text,
  timestamp: Date.parse(createdAt),
  readAloudRef: { kind: 'welcome', welcomeId: id },
})
