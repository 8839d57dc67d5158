/*
 * Reads the tag terms page by page through a paged list that the form starts and stops. Reading
 * begins only while the library is active, and ends with the scope.
 */
import { computed, onScopeDispose } from 'vue'
import { createPagedList } from '@/components/list/paged-list'
import type { PersonalLibraryClient } from './library-client'
import { libraryFailureOf, type LibraryFailure } from './library-failure'
import type { LibraryTagTerm } from './library-records'

interface TermPage {
  items: readonly LibraryTagTerm[]
  nextCursor: string | null
}

/** The standard tags that an asset can have. */
export function useLibraryTerms(client: PersonalLibraryClient, isActive: () => boolean) {
  async function readPage(cursor: string | null, signal: AbortSignal): Promise<TermPage> {
    const { items, next_cursor: next } = await client.tags(cursor, signal)
    return { items, nextCursor: next || null }
  }
  const list = createPagedList<TermPage, LibraryFailure>({
    // A rejection becomes a failure value here, so the list gets either outcome as a result.
    read: ({ cursor, signal }) => readPage(cursor, signal).then((data) => ({ ok: true, data }), libraryFailureOf),
    keyOf: ({ id }) => id,
  })
  onScopeDispose(list.stop)

  return {
    state: list.state,
    isLoaded: computed(() => list.state.value.page !== null),
    stop: list.stop,
    /** Reads what is missing. */
    ensure: (): void => void (isActive() && list.ensure()),
    // After a failure the same tap tries again instead of asking for the next page.
    readMore: (): void => void (isActive() && (list.state.value.failed ? list.retry() : list.loadMore())),
  }
}
