import type { ChatMessagePage } from '../api/chat-records'
import type { WelcomeMessage } from '../history/welcome-message'
import type { ChatDisplayMessage } from '../messages/display-message'
import { insertBySeq, replaceRow, type Rows } from '../messages/row-list'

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
  { items, hasOlder }: ChatMessagePage,
  newest: Rows,
  readThrough: number,
): ChatDisplayMessage[] {
  const first = items[0]?.seq
  if (first === undefined) return [...rows]
  const leavesGap = hasOlder === true && first > readThrough + 1
  // What came from two phones at once stood by its turns until now.
  const older = leavesGap ? [] : inOrder(rows.filter(({ seq }) => seq !== undefined && seq < first))
  // What this page was told itself can be newer.
  const newer = rows.filter(({ seq }) => seq !== undefined && seq > (items.at(-1)?.seq ?? first))
  return keepAnswerNotices(dedupeDeliveryEntries([...older, ...newest, ...newer]), rows)
}

const inOrder = (rows: Rows): ChatDisplayMessage[] => [...rows].sort((one, other) => (one.seq ?? 0) - (other.seq ?? 0))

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
