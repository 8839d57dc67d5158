import { watch } from 'vue'
import { isLayerOpen } from './layers'
import { addPageHooks } from './page-host'
import { suspendPagePopGesture } from './page-pop-gesture'

/** An iPhone's swipe would take a page away with all that lies over it. So it is off while anything does. */
export function holdSwipeUnderLayers(): void {
  let release: (() => void) | undefined
  const follow = (): void => {
    if (isLayerOpen()) release ??= suspendPagePopGesture()
    else {
      release?.()
      release = undefined
    }
  }
  watch(isLayerOpen, follow, { immediate: true, flush: 'post' })
  // Each page has its own layers.
  addPageHooks({ show: follow })
}
