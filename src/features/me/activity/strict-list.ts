import { createPagedList, type PagedList } from '@/components/list/paged-list'
import { createAccountCursorList, type AccountCursorList } from '@/features/consume/content/account-cursor-list'
import type { CodedResult, CursorPage, CursorPageOptions } from '@/features/consume/content/cursor-page'
import type { CollectionFailure } from '@/features/consume/content/engagement-calls'

/** The whole list as of its newest page. */
export interface StrictPage<Item> {
  items: readonly Item[]
  nextCursor: string | null
  list: AccountCursorList<Item>
  /** None before the server was asked. */
  total: number | null
}

export interface StrictListOptions<Item> {
  /** Whose list it is; nothing is read for ''. */
  owner(): string
  keyOf(item: Item): string
  fetch(options: CursorPageOptions): Promise<{ ok: true; data: CursorPage<Item> } | CollectionFailure>
  merge(list: AccountCursorList<Item>, page: CursorPage<Item>): CodedResult<AccountCursorList<Item>>
  /** What is asked for, where that changes. */
  query?(): string
  judge?(why: CollectionFailure): 'clear' | undefined
  /** A refresh reads on until it has as many rows as are shown. */
  keepsLength?: boolean
}

export type StrictList<Item> = PagedList<StrictPage<Item>, CollectionFailure>

const PAGE_SIZE = 20
const LARGEST_PAGE = 100

export const pageOf = <Item>(list: AccountCursorList<Item>, total: number | null = null): StrictPage<Item> => ({
  items: list.items,
  nextCursor: list.cursor,
  list,
  total,
})

/** A list of the viewer's own that takes no page which contradicts the others. */
export function createStrictList<Item>(options: StrictListOptions<Item>): StrictList<Item> {
  const { fetch, merge, keepsLength = false, ...others } = options
  const pages: StrictList<Item> = createPagedList<StrictPage<Item>, CollectionFailure, string | undefined>({
    ...others,
    async read({ cursor, signal }) {
      const { items, page: known } = pages.state.value
      const wanted = cursor === null && keepsLength ? items.length : 0
      // A page may be empty and still name a next one.
      const least = Math.max(1, wanted)
      let list = (cursor !== null && known?.list) || createAccountCursorList<Item>(others.owner())
      for (;;) {
        const limit = Math.min(LARGEST_PAGE, Math.max(PAGE_SIZE, wanted - list.items.length))
        const page = await fetch({ cursor: list.cursor, limit })
        if (!page.ok) return page
        const merged = merge(list, page.data)
        if (!merged.ok) return { ...merged, kind: 'unknown', retryable: true }
        list = merged.data
        const isWhole = list.cursor === null || list.items.length >= least
        if (isWhole || signal.aborted) return { ok: true, data: pageOf(list, page.data.total) }
      }
    },
  })
  return pages
}
