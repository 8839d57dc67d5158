/*
 * Decides what the button of a story does: resume a production, show its progress, start a new
 * one, or say that the state is uncertain. entries is derived from the shared list and holds one
 * production for each story, the one with the highest rank. open loads or refreshes what is not
 * known well enough, reads entries again and then acts through the callbacks. One press runs at a
 * time, and after each wait it stops if it was cancelled or may no longer open.
 */
import { computed, ref, type Ref } from 'vue'
import type { PromoCreationsState } from './creations-state'
import type { PromoCreationsStore } from './create-creations-store'
import { isPromoProgressActive, type PromoContinueKind, type PromoProductionRow } from './production-row'

/** What the button behind a story does about its video. */
export interface PromoContinueEntry {
  kind: PromoContinueKind
  production: PromoProductionRow
}

const UNCERTAIN = '暂时无法确认宣发状态，请重试'

/**
 * An unknown stage is tested first, so it gives 'check' whatever isPromoProgressActive would say.
 */
function entryOf(production: PromoProductionRow): PromoContinueEntry {
  const isUnknown = production.progress?.stage === 'unknown'
  return { kind: isUnknown ? 'check' : isPromoProgressActive(production) ? 'progress' : 'continue', production }
}

/** The production that has come furthest counts. */
function promoEntryRank({ kind, production }: PromoContinueEntry): number {
  if (kind === 'progress') return 3
  if (production.progress?.stage === 'assets_ready') return 2
  return kind === 'continue' ? 1 : 0
}

export function usePromoContinueEntries(options: {
  state: Readonly<Ref<PromoCreationsState>>
  collection: Pick<PromoCreationsStore, 'load' | 'refreshProgress'>
  canOpen(): boolean
  resume(production: PromoProductionRow): void
  openProgress(production: PromoProductionRow): void
  notify(message: string): void
}) {
  const { state, collection, canOpen, resume, openProgress, notify } = options
  const pending = ref<{ workId: string }>()

  const entries = computed(() => {
    const best = new Map<string, PromoContinueEntry>()
    for (const production of state.value.productions.items) {
      if (!production.canContinue) continue
      const entry = entryOf(production)
      const known = best.get(production.workId)
      // On equal rank the one that is earlier in the list stays.
      if (!known || promoEntryRank(entry) > promoEntryRank(known)) best.set(production.workId, entry)
    }
    return best
  })

  /** Every production whose progress nobody knows. */
  const refreshUnknown = (workId: string) =>
    Promise.all(
      state.value.productions.items
        .filter((row) => row.workId === workId && row.canContinue && row.progress?.stage === 'unknown')
        .map((row) => collection.refreshProgress(row.id)),
    )

  async function decide(workId: string, startNew: () => void, isCurrent: () => boolean): Promise<void> {
    if (!entries.value.has(workId) || state.value.productions.loading) {
      const hasLoaded = await collection.load({ refresh: true, activeOnly: true })
      if (!isCurrent()) return
      // A failed load matters only when no entry is known. Going on would take the story for one
      // without productions and start a new one.
      if (!hasLoaded && !entries.value.has(workId)) return notify(UNCERTAIN)
    }
    // Nothing outranks 'progress', so the unknown rows need not be asked for then.
    if (entries.value.get(workId)?.kind !== 'progress') {
      await refreshUnknown(workId)
      if (!isCurrent()) return
    }
    // Read again, since the refresh may have changed which production comes first.
    const entry = entries.value.get(workId)
    if (!entry) return startNew()
    if (entry.kind === 'check') return notify(UNCERTAIN)
    if (entry.kind === 'progress') openProgress(entry.production)
    else resume(entry.production)
  }

  return {
    entries,
    pendingWorkId: computed(() => pending.value?.workId),
    async open(workId: string, startNew: () => void): Promise<void> {
      if (pending.value || !canOpen()) return
      pending.value = { workId }
      // Read back from the ref, which wraps the object in a proxy: the plain object would never
      // equal pending.value.
      const own = pending.value
      await decide(workId, startNew, () => pending.value === own && canOpen())
      // After a cancel and a new press, the older run must not clear the newer one.
      if (pending.value === own) pending.value = undefined
    },
    cancel: () => void (pending.value = undefined),
  }
}
