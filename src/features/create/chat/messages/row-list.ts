import { markdownOf } from './assistant-replies'
import type { ChatDisplayMessage } from './display-message'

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

/** Rows that say the same as before stay the same records, so that nothing is drawn again for them. */
export function keepUnchangedRows(rows: Rows, previous: Rows): Rows {
  const before = new Map(previous.map((row) => [row.id, row]))
  const kept = rows.map((row) => {
    const known = before.get(row.id)
    const isSame = known === row || JSON.stringify(known) === JSON.stringify(row)
    return known && isSame ? known : row
  })
  const isSameList = kept.length === previous.length && kept.every((row, index) => row === previous[index])
  return isSameList ? previous : kept
}
