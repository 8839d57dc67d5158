/*
 * Gathers window, keyboard and element sizes in one reactive record, from which layoutLogin
 * computes the layout. Focusing a field saves the scroll position and freezes the height before
 * the keyboard shrinks the window; once the keyboard has gone, the height is released and the
 * scroll position restored. Window and keyboard events are heard from mount to unmount, and each
 * usable resize also measures the elements again.
 */
import { computed, nextTick, onBeforeUnmount, onMounted, reactive, type Ref } from 'vue'
import { measureElement } from '@/platform/element-box'
import { readFontScalePreference } from '@/platform/font-scale'
import { onKeyboardHeight } from '@/platform/keyboard'
import { readSafeAreaBottom, readStatusBarHeight } from '@/platform/safe-areas'
import { onWindowResize, readWindowInfo } from '@/platform/system-info'
import { isKeyboardActive, layoutLogin, type LoginMeasures } from './login-layout'

const ROTATION_PX = 80

/**
 * Read again on each resize. A width of 0 counts as unknown and becomes 440.
 */
const readSurroundings = () => ({
  windowWidth: readWindowInfo().windowWidth || 440,
  fontScale: readFontScalePreference().multiplier,
  safeBottom: readSafeAreaBottom(),
})

/** Holds the sign-in form still while the keyboard comes and goes. */
export function useLoginLayout(elements: { root: Ref<HTMLElement | null>; frame: Ref<HTMLElement | null> }) {
  const viewportHeight = Math.max(0, readWindowInfo().windowHeight)
  const measures = reactive<LoginMeasures>({
    isKeyboardOpen: false,
    keyboardHeight: 0,
    viewportHeight,
    baselineHeight: viewportHeight,
    rootHeight: 0,
    contentBottom: 0,
    statusBarHeight: readStatusBarHeight(),
    ...readSurroundings(),
  })
  const layout = computed(() => layoutLogin(measures))
  let savedScroll = 0
  // Number of the latest measurement, by which an older one that finishes late knows to drop its
  // result.
  let lastMeasurement = 0
  let baselineTimer: ReturnType<typeof setTimeout> | undefined

  const isKeyboardAway = (): boolean => !measures.isKeyboardOpen && measures.keyboardHeight === 0

  function saveScroll(): void {
    savedScroll = elements.frame.value?.scrollTop ?? 0
  }

  // The first freeze holds until release. A height of 0 counts as unknown and passes to the next
  // candidate, and the result is at least 1.
  function freeze(): void {
    if (!isKeyboardAway() || measures.frozenHeight !== undefined) return
    measures.frozenHeight = Math.max(1, measures.baselineHeight || measures.rootHeight || measures.viewportHeight)
  }

  function release(): void {
    measures.frozenHeight = undefined
    // Scrolls only after the released height has been rendered, since the frozen one may not allow
    // the same position.
    void nextTick(() => elements.frame.value?.scrollTo({ top: savedScroll }))
  }

  function onFieldFocus(): void {
    if (isKeyboardActive(measures)) return
    saveScroll()
    freeze()
  }

  function onFieldBlur(): void {
    // With 800 frozen and 500 visible the window is still shrunk, so the height stays frozen until
    // a resize or the keyboard releases it.
    const hasShrunk = (measures.frozenHeight ?? 0) - measures.viewportHeight > 1
    if (isKeyboardAway() && !hasShrunk) release()
  }

  function onKeyboard(height: number): void {
    // Only the first height above 0 saves the position; later ones come when the keyboard may
    // already have moved the content.
    if (height > 0 && !measures.isKeyboardOpen) saveScroll()
    measures.keyboardHeight = height
    measures.isKeyboardOpen = height > 0
    if (height === 0) release()
  }

  function onResize({ width, height }: { width: number; height: number }): void {
    if (height <= 0) return
    // Has to come before readSurroundings overwrites the former width. From 390 to 844 is a
    // rotation, from 390 to 400 isn't.
    const isRotated = Math.abs(width - measures.windowWidth) > ROTATION_PX
    measures.viewportHeight = height
    if (isKeyboardAway()) {
      const isBack = measures.frozenHeight !== undefined && height >= measures.frozenHeight - 1
      if (measures.frozenHeight !== undefined && (isBack || isRotated)) release()
      if (measures.baselineHeight === 0) measures.baselineHeight = height
      clearTimeout(baselineTimer)
      // Waits a turn, because a resize may come just before the keyboard reports its height. Taken
      // at once, the shrunken height would become the baseline.
      baselineTimer = setTimeout(() => {
        if (isKeyboardAway()) measures.baselineHeight = measures.viewportHeight
      })
    }
    Object.assign(measures, readSurroundings())
    void measure()
  }

  async function measure(): Promise<void> {
    const number = ++lastMeasurement
    await nextTick()
    const { value: root } = elements.root
    if (!root) return
    const boxes = ['.login', '.login__content', '.login__agreement'].map((name) => measureElement(root, name))
    const [screen, content, agreement] = await Promise.all(boxes)
    if (number !== lastMeasurement) return
    if (screen && screen.height > 0) {
      measures.rootHeight = screen.height
      if (isKeyboardAway()) measures.baselineHeight = screen.height
    }
    // Measured from the top of the content, so scrolling doesn't change it: 600 + 40 - 100 gives
    // 540.
    if (content && agreement) measures.contentBottom = agreement.top + agreement.height - content.top
  }

  const stops: Array<() => void> = []
  onMounted(() => {
    stops.push(onWindowResize(onResize), onKeyboardHeight(onKeyboard))
    const { windowWidth: width, windowHeight: height } = readWindowInfo()
    // Takes in the size at mount without waiting for a resize, and starts the first measurement.
    onResize({ width, height })
  })
  onBeforeUnmount(() => {
    clearTimeout(baselineTimer)
    stops.forEach((stop) => stop())
  })

  return {
    measures,
    layout,
    freeze,
    onFieldFocus,
    onFieldBlur,
    measure,
    isAtRest: () => isKeyboardAway() && measures.frozenHeight === undefined,
  }
}
