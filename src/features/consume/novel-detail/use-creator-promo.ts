/*
 * Ties one story to its promo videos. `usePromoProductions` delivers the list, the entry for each
 * work and the work being opened; `button` is derived from these, and `open` either reads a failed
 * list again or opens the entry, with `startNew` as the way to begin one.
 */
import { computed } from 'vue'
import { productionSourceVersionIdOf } from '@/features/create/works/production-source'
import { promoActionLabel } from '@/features/promo/creations/production-row'
import { usePromoProductions } from '@/features/promo/creations/use-promo-productions'
import { openPage } from '@/platform/page-host'
import { promoCreationRouteWithKey } from '../detail/work-routes'

/** The story whose video it is. */
export interface PromotedStory {
  assetId: string
  productionVersionId?: string | null
  publishedVersionId?: string | null
  versionId?: string | null
  confirmationState?: string
}

export interface PromoButton {
  label: string
  isBusy: boolean
  isEnabled: boolean
}

/** What the button for a story's promo video says and does. Call it in a setup that ends with the story. */
export function useCreatorPromo(story: () => PromotedStory, isShown: () => boolean) {
  // Read once at setup, while the version below follows `story`. Another work therefore needs a
  // new setup.
  const workId = story().assetId
  const versionId = computed(() => productionSourceVersionIdOf(story()))
  const { state, load, selection, entries, pendingWorkId, openEntry } = usePromoProductions({
    workId,
    wanted: () => (isShown() ? 'active' : 'none'),
  })

  const hasFailed = computed(() => state.value.productions.error !== '')
  const button = computed((): PromoButton => {
    const entry = entries.value.get(workId)
    // A failure ends the waiting too; otherwise the button would stay busy and could never offer
    // another try.
    const isBusy = pendingWorkId.value !== undefined || (!state.value.productions.loaded && !hasFailed.value)
    const label = promoActionLabel(entry?.kind ?? (hasFailed.value ? 'check' : undefined), isBusy)
    // A story without a version can still open a video that it has, or retry the list; it only
    // can't begin a new one.
    return { label, isBusy, isEnabled: versionId.value !== null || entry !== undefined || hasFailed.value }
  })

  function startNew(): void {
    if (!versionId.value) return
    void openPage(promoCreationRouteWithKey({ workId, versionId: versionId.value, origin: 'create' }))
  }

  return {
    button,
    selection,
    open: (): Promise<void> => (hasFailed.value ? load(true) : openEntry(workId, startNew)),
  }
}
