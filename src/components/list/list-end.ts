interface ListState {
  readonly items: readonly unknown[]
  readonly nextCursor: unknown
  readonly page: unknown
  readonly running: 'first' | 'more' | null
  readonly failed: { readonly load: 'first' | 'more' } | null
}

/** What stands below the rows: a way on, the sign that it is being gone, or the offer to try it again. */
export type ListEndState = 'more' | 'loading' | 'failed' | null

export function listEndOf({ nextCursor, running, failed }: ListState): ListEndState {
  if (running === 'more') return 'loading'
  if (failed?.load === 'more') return 'failed'
  return nextCursor === null ? null : 'more'
}

/** Somebody waits for rows. Those that are there are read again without a sign, and "load more" can be tapped meanwhile. */
export const isAwaited = ({ items, running }: Pick<ListState, 'items' | 'running'>): boolean =>
  running === 'more' || (running === 'first' && items.length === 0)

/** What to show in place of rows, if there are none. A page without rows that names a next one isn't an empty list. */
export function listPhaseOf({ items, nextCursor, page, running, failed }: ListState) {
  if (items.length > 0) return 'ready'
  if (running) return 'loading'
  if (failed) return 'failed'
  if (page === null) return 'idle'
  return nextCursor === null ? 'empty' : 'ready'
}
