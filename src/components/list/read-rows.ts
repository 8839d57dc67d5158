import { failureFacts, isRefusal } from '@/api/api-client-error'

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
  /** Rows have gone between two pages, so that some may be missing. */
  hasMoved?(before: NoInfer<Page>, now: NoInfer<Page>): boolean
}

interface Wish<Page extends AnyPage> {
  /** How many rows there should be in the end. One more than stand above is wanted in any case. */
  rowCount: number
  /** What stands above the rows that are wanted. Without it the list is read from its top. */
  above?: Pick<Page, 'items' | 'nextCursor'> & {
    readonly page?: Page | null
    /** Where the items aren't known. */
    readonly shownCount?: number
  }
  isWanted?(): boolean
}

/** "isWhole" rows were read from the top, and stand in place of those that are shown. */
type Rows<Page extends AnyPage> = { ok: true; data: Page; isWhole: boolean }

/** How many rows to ask a server for that gives up to `most` at once: whole pages, so that no list grows by a single row. */
export const limitFor = (rowCount: number, most: number, pageSize = 20): number =>
  Math.min(Math.ceil(rowCount / pageSize) * pageSize, most)

/** Then a list that never rests is shown as it comes, and a page that is still refused has failed. */
const MOST_BEGINNINGS = 3
/** So many in a row without a new row end a tap. The next one goes on from there. */
export const MOST_IDLE_PAGES = 10

/**
 * Reads pages until there are as many rows as are wanted, and gives all of them as one page: each row once, at its first place
 * and with its newest content. Where the server can't go on from the last row, all are read from the top.
 */
export async function readRows<Page extends AnyPage, Why extends AnyFailure>(
  source: PageSource<Page, Why>,
  { rowCount, above, isWanted = () => true }: Wish<Page>,
  beginnings = 1,
): Promise<Rows<Page> | Why> {
  const { read, keyOf, hasMoved } = source
  const rows = new Map(above?.items.map((item) => [keyOf(item), item]))
  const shownCount = above?.shownCount ?? rows.size
  const wantedCount = Math.max(rowCount, shownCount + 1)
  const usedPlaces = new Set<string>()
  let missingCount = wantedCount - shownCount
  let cursor = (above?.nextCursor ?? null) as CursorOf<Page> | null
  let before = above?.page ?? null
  for (let idlePages = 0; ;) {
    const answer = await read({ cursor, before, rowCount: missingCount })
    // The server has forgotten the place, or rows may be missing above it.
    const isPlaceLost = answer.ok
      ? before !== null && hasMoved?.(before, answer.data)
      : cursor !== null && isRefusal(answer)
    if (isPlaceLost && beginnings < MOST_BEGINNINGS && isWanted()) {
      return readRows(source, { rowCount: wantedCount, isWanted }, beginnings + 1)
    }
    if (!answer.ok) return answer
    const knownCount = rows.size
    for (const item of answer.data.items) rows.set(keyOf(item), item)
    missingCount -= rows.size - knownCount
    idlePages = rows.size > knownCount ? 0 : idlePages + 1
    usedPlaces.add(JSON.stringify(cursor))
    // A page that leads back is the last one.
    const nextCursor = usedPlaces.has(JSON.stringify(answer.data.nextCursor)) ? null : answer.data.nextCursor
    before = { ...answer.data, items: [...rows.values()], nextCursor }
    cursor = nextCursor as CursorOf<Page> | null
    const isEnough = missingCount <= 0 || idlePages === MOST_IDLE_PAGES || !isWanted()
    if (cursor === null || isEnough) return { ok: true, data: before, isWhole: above === undefined }
  }
}

/**
 * For lists that join their pages by themselves: the first rows that follow at `cursor`, or, for null, as many as are shown.
 * Where the server has forgotten the place, all rows come, and one page more.
 */
export const readOn = <Page extends AnyPage, Why extends AnyFailure>(
  source: Omit<PageSource<Page, Why>, 'hasMoved'>,
  { cursor, shownCount, isWanted }: { cursor: CursorOf<Page> | null; shownCount: number; isWanted?(): boolean },
): Promise<Rows<Page> | Why> =>
  readRows(source, {
    rowCount: shownCount,
    above: cursor === null ? undefined : { items: [], nextCursor: cursor, shownCount },
    isWanted,
  })

/** The answer of a call that throws, in the form in which lists take it. */
export const answerOf = <Data>(
  call: Promise<Data>,
): Promise<{ ok: true; data: Data } | { ok: false; error: unknown; status?: number }> =>
  call.then(
    (data) => ({ ok: true, data }),
    (error: unknown) => ({ ok: false, error, status: failureFacts(error).status }),
  )
