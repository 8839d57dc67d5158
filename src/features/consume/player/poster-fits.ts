import { shallowReactive } from 'vue'
import type { Aspect } from '@/lib/aspect'

export type VideoFit = 'cover' | 'contain'

const MAX_ITEMS = 24

/** How the video of each item filled its window, so that its poster can do the same. */
export function createPosterFits() {
  const fits = shallowReactive(new Map<string, VideoFit>())
  let last: { itemId: string; surfaceId: string } | undefined

  return {
    fitOf: (itemId: string): VideoFit | undefined => fits.get(itemId),
    record(itemId: string, surfaceId: string, orientation: Aspect['orientation']): void {
      // An item that was just swiped in still shows the surface of the one before.
      const isOfOtherItem = last?.surfaceId === surfaceId && last.itemId !== itemId
      if (isOfOtherItem || orientation === 'unknown') return
      last = { itemId, surfaceId }
      fits.delete(itemId)
      fits.set(itemId, orientation === 'portrait' ? 'cover' : 'contain')
      const [oldest] = fits.keys()
      if (fits.size > MAX_ITEMS && oldest !== undefined) fits.delete(oldest)
    },
  }
}
