/*
 * Turns the lookup of a story's filming into a button and the page that it opens. The watcher runs
 * `check` when the version, the wishable state or the visibility changes while the story is shown;
 * the answer lands in `production`, from which `film`, `button` and the route in `open` follow.
 */
import { computed, shallowRef, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { productionPurchaseUrl, productionSourceVersionIdOf } from '@/features/create/works/production-source'
import {
  findStoryProduction,
  productionOrderUrl,
  type StoryProduction,
} from '@/features/wallet/production/story-production'
import { whileSame } from '@/lib/while-same'
import { openPage } from '@/platform/page-host'
import type { PromotedStory } from './use-creator-promo'

export interface ProductionButton {
  label: string
  isEnabled: boolean
  /** Nobody could look whether the story is being filmed. */
  hasFailed: boolean
}

/** Whether a story's author can order its filming, or has. Looked up at each visit: it may be ordered elsewhere. */
export function useCreatorProduction(story: () => PromotedStory, isWishable: () => boolean, isShown: () => boolean) {
  const production = shallowRef<StoryProduction | { state: 'checking' }>({ state: 'checking' })
  const versionId = computed(() => productionSourceVersionIdOf(story()))
  let newest = 0

  async function check(): Promise<void> {
    // Raised before the early return below, so a story that loses its version or is no longer
    // wishable also drops the lookup on its way.
    newest += 1
    // A film stays in sight while its order is read again.
    if (production.value.state !== 'blocked') production.value = { state: 'checking' }
    // The state may stay "checking" or keep its film here; `isEnabled` tests the same two
    // conditions and is false either way.
    if (!versionId.value || !isWishable()) return
    const isCurrent = whileSame(captureSessionCurrency(), () => newest)
    const found = await findStoryProduction({ assetId: story().assetId, versionId: versionId.value })
    if (isCurrent()) production.value = found
  }
  watch([versionId, isWishable, isShown], () => void (isShown() && check()), { immediate: true })

  const film = computed(() => (production.value.state === 'blocked' ? production.value.film : null))
  const button = computed((): ProductionButton => ({
    label: film.value?.label ?? '做成视频',
    isEnabled: versionId.value !== null && isWishable() && ['available', 'blocked'].includes(production.value.state),
    hasFailed: production.value.state === 'error',
  }))
  return {
    button,
    check,
    open(): void {
      if (!button.value.isEnabled) return
      // An ordered film leads to its order, anything else to the purchase of this version.
      const route = film.value ? productionOrderUrl(film.value.orderId) : productionPurchaseUrl(versionId.value)
      if (route) void openPage(route)
    },
  }
}
