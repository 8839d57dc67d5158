import { isRefusal } from '@/api/api-client-error'

export interface AnyPage {
  readonly items: readonly unknown[]
  readonly nextCursor: unknown
}
export interface AnyFailure {
  readonly ok: false
  /** What the server answered. Without it nobody knows that it has refused a place in the list. */
  readonly status?: number | null
}
export type ItemOf<Page extends AnyPage> = Page['items'][number]
export type CursorOf<Page extends AnyPage> = NonNullable<Page['nextCursor']>

export interface PageAsk<Page extends AnyPage> {
  /** Null for the first page. */
  cursor: CursorOf<Page> | null
  /** The page above it. */
  before: NoInfer<Page> | null
  /** So many rows are still wanted, one at least. Who can read them at once saves calls: see `limitFor`. */
  rowCount: number
}

interface PageSource<Page extends AnyPage, Why extends AnyFailure> {
  read(ask: PageAsk<Page>): Promise<{ ok: true; data: Page } | Why>
  keyOf(item: ItemOf<Page>): string
  /** Rows have come or gone between two pages, so that some may be missing. */
  hasMoved?(before: NoInfer<Page>, now: NoInfer<Page>): boolean
}

interface Wish<Page extends AnyPage> {
  /** How many rows there should be in the end. */
  rowCount: number
  /** What stands above the rows that are wanted. Without it the list is read from its top. */
  above?: Pick<Page, 'items' | 'nextCursor'> & { readonly page?: Page | null }
  isWanted?(): boolean
}

/** How many rows to ask a server for that gives up to `most` at once: whole pages, so that no list grows by a single row. */
export const limitFor = (rowCount: number, most: number, pageSize = 20): number =>
  Math.min(Math.ceil(rowCount / pageSize) * pageSize, most)

/** Then a list that never rests is shown as it comes, and a page that is still refused has failed. */
const MOST_BEGINNINGS = 3

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/**
 * Reads pages until there are as many rows as are wanted, and gives all of them as one page: each row once, at its first place
 * and with its newest content. Where the server can't go on from the last row, all are read from the top.
 */
export async function readRows<Page extends AnyPage, Why extends AnyFailure>(
  { read, keyOf, hasMoved }: PageSource<Page, Why>,
  { rowCount, above, isWanted = () => true }: Wish<Page>,
): Promise<{ ok: true; data: Page } | Why> {
  const rows = new Map(above?.items.map((item) => [keyOf(item), item]))
  let cursor = (above?.nextCursor ?? null) as CursorOf<Page> | null
  let before = above?.page ?? null
  for (let beginnings = 1; ;) {
    const answer = await read({ cursor, before, rowCount: Math.max(1, rowCount - rows.size) })
    // The server has forgotten the place, or rows may be missing above it.
    const isPlaceLost = answer.ok
      ? before !== null && hasMoved?.(before, answer.data)
      : cursor !== null && isRefusal(answer)
    if (isPlaceLost && beginnings < MOST_BEGINNINGS) {
      beginnings += 1
      rows.clear()
      cursor = before = null
      continue
    }
    if (!answer.ok) return answer
    for (const item of answer.data.items) rows.set(keyOf(item), item)
    // A page that names itself is the last one.
    const nextCursor = isSame(answer.data.nextCursor, cursor) ? null : answer.data.nextCursor
    before = { ...answer.data, items: [...rows.values()], nextCursor }
    cursor = nextCursor as CursorOf<Page> | null
    if (cursor === null || rows.size >= rowCount || !isWanted()) return { ok: true, data: before }
  }
}

/**
 * For lists that join their pages by themselves: the rows that follow at `cursor`, or, for null, as many as are shown. "isWhole"
 * rows stand in place of those that are shown. They also come where the server has forgotten the place, and then there are more.
 */
export async function readOn<Page extends AnyPage, Why extends AnyFailure>(
  source: PageSource<Page, Why>,
  { cursor, shownCount }: { cursor: CursorOf<Page> | null; shownCount: number },
): Promise<{ ok: true; data: Page; isWhole: boolean } | Why> {
  if (cursor !== null) {
    const next = await source.read({ cursor, before: null, rowCount: 1 })
    if (next.ok) return { ...next, isWhole: false }
    if (!isRefusal(next)) return next
  }
  // A page without rows may name a next one.
  const rowCount = cursor === null ? Math.max(1, shownCount) : shownCount + 1
  const answer = await readRows(source, { rowCount })
  return answer.ok ? { ...answer, isWhole: true } : answer
}
