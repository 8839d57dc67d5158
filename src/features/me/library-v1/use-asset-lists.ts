import { computed, shallowRef } from 'vue'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import { showToastText } from '@/platform/messages'
import type { AssetLibraryPage, AssetLibraryPort } from './asset-library-port'
import { ASSET_KINDS, isBeingDrawn, type AssetKind } from './asset-records'
import { outcomeOf, type PortFailure } from './port-outcome'
import { reconcileUnknownGeneration } from './unknown-operations'

/** One list for each kind of asset. What was loaded once is shown at once, and read again. */
export function useAssetLists(port: AssetLibraryPort) {
  const kind = shallowRef<AssetKind>(port.preview ? 'character' : 'prop')
  /** Of all kinds, as the newest answer has them. */
  const counts = shallowRef<AssetLibraryPage['counts'] | null>(null)
  /** Where each list was left. `AssetCatalogue` keeps it up to date. */
  const places = new Map<AssetKind, number>()

  async function readPage(ofKind: AssetKind, cursor: string | null) {
    const outcome = await outcomeOf(port.list({ kind: ofKind, cursor }))
    if (!outcome.ok) return outcome
    const items = outcome.data.items.map((asset) => reconcileUnknownGeneration(port, asset))
    return { ok: true, data: { ...outcome.data, items } } as const
  }

  const lists = createListGroup((ofKind: AssetKind) =>
    createPagedList<AssetLibraryPage, PortFailure>({
      keyOf: ({ assetId }) => assetId,
      read: ({ cursor }) => readPage(ofKind, cursor),
      judge: ({ code }) => (code === 'forbidden' ? 'clear' : undefined),
    }),
  )
  const list = computed(() => lists.of(kind.value))

  async function follow(load: Promise<boolean>): Promise<void> {
    const asked = list.value
    const hasWorked = await load
    const { page, failed } = asked.state.value
    if (hasWorked && page) counts.value = page.counts
    if (failed?.why.code === 'forbidden') dropAll(asked)
    else if (failed?.load === 'more') showToastText(failed.why.message)
  }

  /** Nothing that was read may be shown any more. What a list has to say of it stays. */
  function dropAll(except?: typeof list.value): void {
    counts.value = null
    for (const { id } of ASSET_KINDS) if (lists.of(id) !== except) lists.of(id).clear()
  }

  return {
    places,
    kind: computed(() => kind.value),
    counts: computed(() => counts.value),
    state: computed(() => list.value.state.value),
    isDrawing: () => list.value.state.value.items.some(isBeingDrawn),
    reload: () => follow(list.value.refresh()),
    /** For scrolling, too: a page that has failed is asked for again by a tap alone. */
    loadMore: () => follow(list.value.loadMore()),
    retry: () => follow(list.value.retry()),
    stop: lists.stop,
    dropAll: () => dropAll(),
    select(next: AssetKind): void {
      lists.stop()
      kind.value = next
    },
  }
}
