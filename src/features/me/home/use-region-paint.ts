import { provide, shallowRef } from 'vue'
import { minePaintAssetsKey, type MinePaintAssets } from './cards/paint-assets'

/** Remembers which pictures of a region have failed, for as long as the region lives: something else is drawn in their place. */
export function useRegionPaint(): MinePaintAssets {
  const fallbacks = shallowRef<readonly string[]>([])
  const paint: MinePaintAssets = {
    fallbacks,
    fail(key) {
      if (!fallbacks.value.includes(key)) fallbacks.value = [...fallbacks.value, key]
    },
  }
  provide(minePaintAssetsKey, paint)
  return paint
}
