import { ref } from 'vue'
import {
  createKeyboardGeometry,
  isKeyboardOpen,
  visibleHeight,
  type InputLayer,
  type KeyboardViewport,
  type ViewportDevice,
  type WindowSize,
} from './keyboard-geometry'

/** What happens to the page that the viewport belongs to. */
export interface ViewportEvents {
  mounted(): void
  updated(): void
  shown(): void
  hidden(): void
  disposed(): void
  windowResized(size?: Partial<WindowSize>): void
  keyboardReported(height: number): void
}

export function createKeyboardViewportState(device: ViewportDevice): KeyboardViewport & ViewportEvents {
  const geometry = createKeyboardGeometry(device.isIos)
  const { frame, frozenHeight, rootHeight, baseline, frozenLayers } = geometry
  const layoutRevision = ref(0)
  /** In order of locking; the last one is on top. */
  const layers = new Set<InputLayer>()
  let isMounted = false
  let isVisible = true
  let isDisposed = false
  let isRemeasurePending = false
  let reportedKeyboard = 0
  /** Also while the page is out of sight, which doesn't follow it then. */
  let newestReport = 0
  let lastWidth = 0
  let lastSizeKey = ''
  let measurement = 0

  const isActive = (): boolean => isVisible && !isDisposed
  const topLayer = (): InputLayer | undefined => [...layers].at(-1)

  /** The page's measured height no longer holds; answers that are still on their way don't either. */
  function forgetRootHeight(): void {
    rootHeight.value = 0
    measurement += 1
  }

  function recompute(reported?: Partial<WindowSize>): void {
    if (!isActive()) return
    const known = reported?.width && reported.height ? reported : device.readWindowSize()
    const size = { width: known.width ?? 0, height: known.height ?? 0 }
    if (!(size.width > 0 && size.height > 0)) return
    noteSize(size)
    const mustCloseKeyboard = adoptBaseline(size)
    lastWidth = size.width
    geometry.setFrame({
      width: size.width,
      height: visibleHeight(size.height, baseline.value, reportedKeyboard),
      top: 0,
      keyboardOpen: isKeyboardOpen(size.height, baseline.value, reportedKeyboard),
    })
    settle(size.height)
    // Last, because closing may report the new height at once.
    if (mustCloseKeyboard) device.hideKeyboard()
  }

  function noteSize({ width, height }: WindowSize): void {
    const key = `${width}:${height}`
    if (key === lastSizeKey) return
    lastSizeKey = key
    layoutRevision.value += 1
  }

  /** Gives true when the phone was turned under an open keyboard. */
  function adoptBaseline({ width, height }: WindowSize): boolean {
    const isRotated = lastWidth > 0 && Math.abs(width - lastWidth) > 1
    if (isRemeasurePending && reportedKeyboard === 0) baseline.value = height
    const hasGrown = !isRotated && reportedKeyboard === 0 && !frame.value.keyboardOpen && height > baseline.value
    if (hasGrown && layers.size > 0) {
      frozenHeight.value = 0
      frozenLayers.clear()
      forgetRootHeight()
    }
    if (!isRotated && baseline.value > 0) {
      baseline.value = Math.max(baseline.value, height)
      return false
    }
    baseline.value = height + reportedKeyboard
    forgetRootHeight()
    return isRotated && followRotation()
  }

  function followRotation(): boolean {
    const hasKeyboard = reportedKeyboard > 0 || frame.value.keyboardOpen
    frozenLayers.clear()
    frozenHeight.value = 0
    if (hasKeyboard) isRemeasurePending = true
    return hasKeyboard
  }

  function settle(height: number): void {
    const isOpen = frame.value.keyboardOpen
    const top = topLayer()
    if (!isOpen && top) frozenLayers.delete(top)
    if (!isOpen && !top) baseline.value = height
    const isBack = layers.size === 0 && Math.abs(height - baseline.value) <= 1 && reportedKeyboard === 0
    if (isBack) frozenHeight.value = 0
    if (!isOpen) geometry.safeBottom.value = device.readSafeBottom()
  }

  const canMeasure = (): boolean => isMounted && isActive() && !frame.value.keyboardOpen && frozenHeight.value === 0

  async function measure(): Promise<void> {
    if (!device.measureRoot || !canMeasure()) return
    const current = ++measurement
    const height = await device.measureRoot()
    if (current !== measurement || !canMeasure() || !(height > 0)) return
    rootHeight.value = height
    if (layers.size > 0) frozenHeight.value = height
    isRemeasurePending = false
  }

  function adoptReport(): void {
    if (!isActive()) return
    reportedKeyboard = newestReport
    recompute()
    if (reportedKeyboard === 0 && mustWait()) measureLater()
  }

  /** The keyboard may still be going down with the page above. If this page's own field has it, it stays. */
  function followKeyboardAgain(): void {
    if (device.hasFocusedField()) adoptReport()
    else device.afterKeyboard(adoptReport)
  }

  const measureLater = (): void => device.afterRender(() => void measure())
  // iOS lays the page out anew only after it has told the new size.
  const mustWait = (): boolean => device.isIos || isRemeasurePending

  function lock(layer: InputLayer): void {
    const covered = topLayer()
    if (covered === layer) return
    if (covered) geometry.freezeLayer(covered)
    const isFirst = layers.size === 0 && frozenHeight.value === 0
    if (isFirst) recompute()
    layers.delete(layer)
    layers.add(layer)
    frozenLayers.delete(layer)
    if (!isFirst) return
    frozenHeight.value = rootHeight.value
    if (rootHeight.value === 0) measureLater()
  }

  /** The keyboard of the sheet above is still going down. The revealed one must not jump onto it first. */
  function reveal(layer: InputLayer): void {
    const release = (): void => void (topLayer() === layer && frozenLayers.delete(layer))
    if (frame.value.keyboardOpen) device.afterKeyboard(release)
    else release()
  }

  function unlock(layer: InputLayer): void {
    if (!layers.delete(layer)) return
    frozenLayers.delete(layer)
    const revealed = topLayer()
    if (revealed) return reveal(revealed)
    if (isActive()) device.hideKeyboard()
    recompute()
  }

  return {
    ...geometry,
    layoutRevision,
    lock,
    unlock,
    mounted() {
      isMounted = true
      recompute()
      void measure()
    },
    updated() {
      if (rootHeight.value === 0) void measure()
    },
    shown() {
      isVisible = true
      recompute()
      void measure()
      if (layers.size > 0 && frozenHeight.value === 0) frozenHeight.value = rootHeight.value
      // By then the focus is back where it was.
      device.afterRender(followKeyboardAgain)
    },
    hidden() {
      isVisible = false
      reportedKeyboard = 0
      frozenHeight.value = 0
    },
    disposed() {
      isDisposed = true
    },
    windowResized(size) {
      if (!isActive()) return
      recompute(size)
      if (mustWait()) measureLater()
      else void measure()
    },
    keyboardReported(height) {
      newestReport = Math.max(0, height)
      adoptReport()
    },
  }
}
