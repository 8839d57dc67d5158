import { computed, shallowRef, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { productionPurchaseUrl, productionSourceVersionIdOf } from '@/features/create/works/production-source'
import { findStoryProduction } from '@/features/wallet/production/story-production'
import { whileSame } from '@/lib/while-same'
import { openPage } from '@/platform/page-host'
import type { PromotedStory } from './use-creator-promo'

export interface ProductionButton {
  isEnabled: boolean
  /** Nobody could look whether the story is being filmed. */
  hasFailed: boolean
}

/** Whether a story's author can order its filming. Looked up at each visit: it may be ordered elsewhere. */
export function useCreatorProduction(story: () => PromotedStory, isWishable: () => boolean, isShown: () => boolean) {
  const state = shallowRef<'checking' | 'available' | 'blocked' | 'error'>('checking')
  const versionId = computed(() => productionSourceVersionIdOf(story()))
  let newest = 0

  async function check(): Promise<void> {
    newest += 1
    state.value = 'checking'
    if (!versionId.value || !isWishable()) return
    const isCurrent = whileSame(captureSessionCurrency(), () => newest)
    const found = await findStoryProduction({ assetId: story().assetId, versionId: versionId.value })
    if (isCurrent()) state.value = found
  }
  watch([versionId, isWishable, isShown], () => void (isShown() && check()), { immediate: true })

  const button = computed((): ProductionButton => ({
    isEnabled: versionId.value !== null && isWishable() && state.value === 'available',
    hasFailed: state.value === 'error',
  }))
  return {
    button,
    check,
    open(): void {
      const route = button.value.isEnabled && productionPurchaseUrl(versionId.value)
      if (route) void openPage(route)
    },
  }
}
