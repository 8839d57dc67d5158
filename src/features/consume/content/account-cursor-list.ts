/*
 * Builds up one account's list from pages that are read one after the other. A caller starts with
 * an empty list and passes it to the merge function with each page. The answer is a new list or a
 * refusal code, and the list that was passed in stays as it was.
 */
import type { CodedResult } from './cursor-page'

/** The pages of one account's own list so far. */
export interface AccountCursorList<Item> {
  accountKey: string
  items: Item[]
  cursor: string | null
  seenCursors: string[]
}

export const createAccountCursorList = <Item>(accountKey: string): AccountCursorList<Item> => ({
  accountKey: accountKey.trim(),
  items: [],
  cursor: null,
  seenCursors: [],
})

interface ListRules<Item> {
  keyOf(item: Item): string
  /** What the codes of its refusals begin with. */
  name: string
  changedCode: string
}

/** Joins pages. Refuses those that would turn the list in circles, or that contradict it. */
export const createPageMerge =
  <Item>({ keyOf, name, changedCode }: ListRules<Item>) =>
  (
    list: AccountCursorList<Item>,
    page: { items: Item[]; nextCursor: string | null },
    usedCursor: string | null = list.cursor,
  ): CodedResult<AccountCursorList<Item>> => {
    const refuse = (message: string) => ({ ok: false as const, message })
    if (!list.accountKey.trim()) return refuse(`${name}_account_missing`)
    if (usedCursor !== null && list.seenCursors.includes(usedCursor)) return refuse(`${name}_cursor_replay`)
    const known = new Map(list.items.map((item) => [keyOf(item), JSON.stringify(item)]))
    // Rows are compared as JSON text, so the same fields in another order count as a change too. A
    // row with an unknown key is compared with itself and passes.
    const isChanged = page.items.some(
      (item) => (known.get(keyOf(item)) ?? JSON.stringify(item)) !== JSON.stringify(item),
    )
    if (isChanged) return refuse(changedCode)
    const added = page.items.filter((item) => !known.has(keyOf(item)))
    // After [a, b], the page [b, c] adds c, but [b] alone is refused. An empty page passes.
    if (list.items.length > 0 && page.items.length > 0 && added.length === 0) return refuse(`${name}_page_replay`)
    // A cursor is noted only once its page has been joined, so a refused page can be tried again
    // with the same one.
    const seenCursors = usedCursor === null ? list.seenCursors : [...list.seenCursors, usedCursor]
    return { ok: true, data: { ...list, items: [...list.items, ...added], cursor: page.nextCursor, seenCursors } }
  }
