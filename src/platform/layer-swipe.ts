import { watch } from 'vue'
import { isLayerOpen } from './layers'
import { isModalOpen } from './messages'
import { addPageHooks } from './page-host'
import { suspendPagePopGesture } from './page-pop-gesture'

/** An iPhone's swipe would take a page away with all that lies over it. So it is off while something does. */
export function holdSwipeUnderLayers(): void {
  let release: (() => void) | undefined
  const isCovered = (): boolean => isLayerOpen() || isModalOpen()
  const follow = (): void => {
    if (isCovered()) release ??= suspendPagePopGesture()
    else {
      release?.()
      release = undefined
    }
  }
  watch(isCovered, follow, { immediate: true, flush: 'post' })
  // Each page has its own layers.
  addPageHooks({ show: follow })
}
