import { ref } from 'vue'
import type { PersonWorkbenchClient } from './person-client'
import { unlessMissing } from './person-failures'
import { decodePersonPage, decodePersonUses, type PersonEntrySummary, type PersonPage } from './person-records'

type Api = PersonWorkbenchClient['api']
type OrPromise<T> = T | Promise<T>

export interface EntryDisplay {
  catalogue: Promise<PersonPage>
  summary: Promise<PersonEntrySummary>
}

/** More of the persons that were drawn can be read after the one with this key. */
export function checkGenerationCursor(summary: PersonEntrySummary): string {
  const { more_generations: hasMore = false, next_generation_cursor: cursor, items } = summary
  const isKnown = items.some((use) => use.kind === 'person-generation' && use.operation_key === cursor)
  if (hasMore !== Boolean(cursor) || (cursor && !isKnown)) throw new Error('人物分页暂未读取')
  return cursor ?? ''
}

export type PersonEntry = ReturnType<typeof createPersonEntry>

/** What the wizard reads about persons before it shows its assets, so that nothing is read twice. */
export function createPersonEntry(scopeRevision: () => string | null) {
  let page: PersonPage | null = null
  let summary: PersonEntrySummary | null = null
  let display: EntryDisplay | null = null
  let isApplied = false
  let isNewForm = false
  const generationCursor = ref('')

  function startAnew(): void {
    page = summary = display = null
    isApplied = isNewForm = false
    generationCursor.value = ''
  }

  return {
    generationCursor,
    startAnew,
    isSummaryApplied: () => isApplied,
    /** The server tells only what still matters, when it is asked so. */
    hasNewForm: () => isNewForm,
    seed(persons: unknown, uses: unknown): void {
      page = decodePersonPage(persons)
      summary = decodePersonUses(uses)
    },
    /** Also what is still on its way. */
    seedDisplay(persons: OrPromise<unknown>, uses: OrPromise<unknown>): void {
      const catalogue = Promise.resolve(persons).then(decodePersonPage)
      display = { catalogue, summary: Promise.resolve(uses).then(decodePersonUses) }
      // A failure is told to the screen that takes them. None may come.
      display.catalogue.catch(() => undefined)
      display.summary.catch(() => undefined)
    },
    hasDisplay: () => display !== null,
    takeDisplay(): EntryDisplay | null {
      const taken = display
      display = null
      return taken
    },
    takePage(): PersonPage | null {
      const taken = page
      page = null
      return taken
    },
    takeSummary(): PersonEntrySummary | null {
      const taken = summary
      summary = null
      return taken
    },
    readSummary: async (api: Api): Promise<PersonEntrySummary> =>
      summary ?? (await unlessMissing(api.entry())) ?? api.uses(),

    /** Says whether the summary belongs to what the wizard shows. */
    apply(applied: PersonEntrySummary, isHistoryRead: boolean): void {
      const wanted = scopeRevision()
      const { scope_revision: scope } = applied
      if (wanted && scope && wanted !== scope) throw new Error('当前制作范围已变化')
      if (!isHistoryRead) generationCursor.value = scope ? checkGenerationCursor(applied) : ''
      isNewForm = scope !== undefined
      isApplied = true
    },
  }
}
