import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import type { PersonalLibraryClient } from './library-client'
import { libraryFailureOf, type LibraryFailure } from './library-failure'
import { LIBRARY_ASSET_KINDS, type LibraryAsset, type LibraryAssetKind } from './library-records'
import { useLibraryCounts } from './use-library-counts'

const SLOW_MS = 1500

interface CatalogPage {
  items: readonly LibraryAsset[]
  nextCursor: string | null
  catalogRevision: string | null
  /** Which counts it belongs to. */
  countEpoch: number
}
type CatalogTab = `${LibraryAssetKind} ${'all' | 'in-use'}`

/** What stands in place of the rows, or with them. */
export type CatalogPhase = 'loading' | 'failed' | 'empty' | 'ready'
/** What stands below them: a way on, or the way to begin anew. */
export type CatalogEnd = 'more' | 'loading' | 'failed' | 'old' | null

export type LibraryCatalog = ReturnType<typeof useLibraryCatalog>

/** The assets by their kinds: those in use, or all with the archived ones. `isActive`: somebody can see them. */
export function useLibraryCatalog(client: PersonalLibraryClient, isActive: () => boolean) {
  const kind = shallowRef<LibraryAssetKind>('base_character')
  const withArchived = shallowRef(false)
  const canWrite = shallowRef(false)
  const hasThumbnails = shallowRef(false)
  const isSlow = shallowRef(false)
  /** Grows whenever a list is looked at from its top. */
  const start = shallowRef(0)
  const counts = useLibraryCounts(client)
  let context: Promise<void> | null = null

  /** Once, and again after a failure. */
  function readContext(): Promise<void> {
    context ??= client.context().then(
      ({ capabilities }) => {
        canWrite.value = capabilities.write
        hasThumbnails.value = capabilities.thumbnails === true
      },
      (error: unknown) => {
        context = null
        throw error
      },
    )
    return context
  }

  function createList(tab: CatalogTab) {
    const [ownKind, scope] = tab.split(' ') as [LibraryAssetKind, string]
    const archived = scope === 'all'

    async function readPage(cursor: string | null, signal: AbortSignal): Promise<CatalogPage> {
      await readContext()
      const { items, next, catalogRevision } = await client.list(ownKind, cursor, archived, signal)
      // An answer that comes too late tells nothing of the counts.
      const countEpoch = signal.aborted ? -1 : counts.follow(archived, catalogRevision)
      return { items, nextCursor: next || null, catalogRevision, countEpoch }
    }

    return createPagedList<CatalogPage, LibraryFailure>({
      read: ({ cursor, signal }) => readPage(cursor, signal).then((data) => ({ ok: true, data }), libraryFailureOf),
      keyOf: ({ id }) => id,
      hasMoved: (before, now) => before.catalogRevision !== now.catalogRevision,
    })
  }

  const lists = createListGroup(createList)
  const listOf = (one: LibraryAssetKind) => lists.of(`${one} ${withArchived.value ? 'all' : 'in-use'}`)
  const list = computed(() => listOf(kind.value))
  const state = computed(() => list.value.state.value)

  async function load({ more = false, isCountWanted = false } = {}): Promise<void> {
    const [own, archived] = [list.value, withArchived.value]
    if (!isActive() || (!more && own.state.value.running)) return
    const hasWorked = await (!more ? own.refresh() : own.state.value.failed ? own.retry() : own.loadMore())
    if (hasWorked) void counts.load(archived, isCountWanted)
  }

  /** What is whole is counted here; of the rest only the server knows. */
  function countOf(one: LibraryAssetKind): number | null {
    const { items, nextCursor, page, failed } = listOf(one).state.value
    const { epoch, reply } = counts.read(withArchived.value)
    const isWhole = page?.countEpoch === epoch && nextCursor === null && !failed
    return isWhole ? items.length : (reply?.counts[one] ?? null)
  }

  const phase = computed((): CatalogPhase => {
    const { page, failed, items, nextCursor } = state.value
    if (!page) return failed ? 'failed' : 'loading'
    return items.length === 0 && nextCursor === null ? 'empty' : 'ready'
  })
  const end = computed((): CatalogEnd => {
    const { page, failed, running, nextCursor } = state.value
    if (!page) return null
    if (failed) return failed.load === 'more' ? 'failed' : 'old'
    if (running === 'more') return 'loading'
    return nextCursor === null ? null : 'more'
  })

  const firstLoad = computed(() => (state.value.running && !state.value.page ? list.value : null))
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(firstLoad, (isLoading) => {
    clearTimeout(timer)
    isSlow.value = false
    if (isLoading) timer = setTimeout(() => (isSlow.value = true), SLOW_MS)
  })

  function stop(): void {
    lists.stop()
    counts.stop()
  }
  onScopeDispose(() => {
    clearTimeout(timer)
    stop()
  })

  return {
    kind,
    withArchived,
    canWrite,
    hasThumbnails,
    phase,
    end,
    isSlow,
    start,
    load,
    stop,
    rows: computed(() => state.value.items),
    message: computed(() => state.value.failed?.why.message ?? ''),
    tabs: computed(() => LIBRARY_ASSET_KINDS.map(({ id, label }) => ({ id, label, count: countOf(id) }))),
    hasCountsFailed: computed(() => counts.read(withArchived.value).hasFailed),
    /** The list is read first: it tells which counts belong to it. */
    isCounting: computed(() => counts.isLoading.value || state.value.running !== null),

    selectKind(next: LibraryAssetKind): void {
      if (next === kind.value) return
      list.value.stop()
      kind.value = next
      start.value += 1
      void load()
    },
    switchArchived(): void {
      stop()
      withArchived.value = !withArchived.value
      start.value += 1
      counts.reset(withArchived.value)
      void load()
    },
    /** Other phones may have changed something meanwhile. */
    resume(): void {
      counts.reset(withArchived.value)
      void load()
    },
    /** Back from a form that has changed nothing. */
    complete(): void {
      const { reply, hasFailed } = counts.read(withArchived.value)
      if (!reply && !hasFailed) void load()
    },
    /** What is new stands at the top. */
    reloadAfterWrite(isNew: boolean): void {
      stop()
      if (isNew) start.value += 1
      counts.reset(false)
      counts.reset(true)
      void load()
    },
  }
}
