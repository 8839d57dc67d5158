/*
 * Turns the size of an element into the layout of the screen, and keeps it up to date. The
 * window's size serves until the element has been measured; each new `space` then makes `layout`
 * compute anew.
 */
import { computed, onBeforeUnmount, onMounted, shallowRef, type Ref } from 'vue'
import { measureElement } from '@/platform/element-box'
import { readSafeAreaBottom, readStatusBarHeight } from '@/platform/safe-areas'
import { onWindowResize, readWindowInfo } from '@/platform/system-info'
import { computeVideoSwitchLayout } from './video-switch-layout'

/** Fits the screen into its own element, which may be smaller than the window. */
export function useSwitchLayout(root: Readonly<Ref<HTMLElement | null>>, onResized: () => void) {
  const readSpace = (size: { width: number; height: number }) => ({
    ...size,
    safeTop: readStatusBarHeight(),
    safeBottom: readSafeAreaBottom(),
  })
  const { windowWidth, windowHeight } = readWindowInfo()
  const space = shallowRef(readSpace({ width: windowWidth, height: windowHeight }))
  const layout = computed(() => {
    const { width, height, safeTop, safeBottom } = space.value
    return computeVideoSwitchLayout(width, height, safeTop, safeBottom)
  })
  let latest = 0

  async function measure(): Promise<void> {
    latest += 1
    // Measuring takes time. If another measurement started meanwhile, the older result is dropped.
    const own = latest
    const box = root.value && (await measureElement(root.value, '*'))
    // A hidden page measures nothing.
    if (own === latest && box?.width && box.height) space.value = readSpace({ width: box.width, height: box.height })
  }

  // The window's size is taken over at once, so `onResized` already finds the new layout; the
  // exact measurement follows.
  const stopListening = onWindowResize((size) => {
    space.value = readSpace(size)
    onResized()
    void measure()
  })
  onMounted(measure)
  onBeforeUnmount(() => {
    // Makes a measurement that is still running come too late to change anything.
    latest += 1
    stopListening()
  })
  return layout
}
