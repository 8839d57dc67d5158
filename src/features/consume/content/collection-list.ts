import type { CollectionItem, CollectionPage, CollectionResult } from './collection-page'

/** The pages of one account's likes or favourites so far. */
export interface CollectionList {
  accountKey: string
  items: CollectionItem[]
  cursor: string | null
  seenCursors: string[]
}

export const createCollectionList = (accountKey: string): CollectionList => ({
  accountKey: accountKey.trim(),
  items: [],
  cursor: null,
  seenCursors: [],
})

const refuse = (message: string): CollectionResult<CollectionList> => ({ ok: false, message })

/** Refuses pages that would turn the list in circles, or that contradict it. */
export function appendCollectionPage(
  list: CollectionList,
  page: CollectionPage,
  usedCursor: string | null = list.cursor,
): CollectionResult<CollectionList> {
  if (!list.accountKey.trim()) return refuse('collection_account_missing')
  if (usedCursor !== null && list.seenCursors.includes(usedCursor)) return refuse('collection_cursor_replay')
  const known = new Map(list.items.map((item) => [item.interactionId, JSON.stringify(item)]))
  const isChanged = page.items.some(
    (item) => (known.get(item.interactionId) ?? JSON.stringify(item)) !== JSON.stringify(item),
  )
  if (isChanged) return refuse('collection_item_mutated')
  const added = page.items.filter(({ interactionId }) => !known.has(interactionId))
  if (list.items.length > 0 && page.items.length > 0 && added.length === 0) return refuse('collection_page_replay')
  const seenCursors = usedCursor === null ? list.seenCursors : [...list.seenCursors, usedCursor]
  return { ok: true, data: { ...list, items: [...list.items, ...added], cursor: page.nextCursor, seenCursors } }
}
