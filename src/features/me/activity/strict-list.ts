import { createPagedList, type PagedList } from '@/components/list/paged-list'
import { limitFor } from '@/components/list/read-rows'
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
}

export type StrictList<Item> = PagedList<StrictPage<Item>, CollectionFailure>

const LARGEST_PAGE = 100
const CONFLICT = 409

export const pageOf = <Item>(list: AccountCursorList<Item>, total: number | null = null): StrictPage<Item> => ({
  items: list.items,
  nextCursor: list.cursor,
  list,
  total,
})

/** A list of the viewer's own that takes no page which contradicts the others. */
export function createStrictList<Item>({ fetch, merge, ...others }: StrictListOptions<Item>): StrictList<Item> {
  return createPagedList<StrictPage<Item>, CollectionFailure, string | undefined>({
    ...others,
    hasMoved: (before, now) => (now.total ?? 0) < (before.total ?? 0),
    async read({ cursor, before, rowCount }) {
      const page = await fetch({ cursor, limit: limitFor(rowCount, LARGEST_PAGE) })
      if (!page.ok) return page
      const merged = merge(before?.list ?? createAccountCursorList<Item>(others.owner()), page.data)
      // The list has changed since the page above, as if the server had refused to go on.
      if (!merged.ok) return { ...merged, kind: 'unknown', retryable: true, status: CONFLICT }
      return { ok: true, data: pageOf(merged.data, page.data.total) }
    },
  })
}
