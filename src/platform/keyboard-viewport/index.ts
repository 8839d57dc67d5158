import { computed, inject, nextTick, onBeforeUnmount, onMounted, onUpdated, provide, watch } from 'vue'
import type { CSSProperties, InjectionKey, Ref } from 'vue'
import { isIosBrowser } from '@/platform/browser-keyboard'
import { focusedTextField, hideKeyboard, onKeyboardHeight } from '@/platform/keyboard'
import { pageEvents } from '@/platform/page-host/host'
import { pageElement } from '@/platform/page-host/page-element'
import type { PageRecord } from '@/platform/page-host/page-types'
import { readSafeAreaBottom } from '@/platform/safe-areas'
import { onWindowResize, readSystemInfo, readWindowInfo } from '@/platform/system-info'
import type { KeyboardViewport, ViewportDevice } from './keyboard-geometry'
import { createKeyboardViewportState, type ViewportEvents } from './keyboard-viewport-state'

export type { InputLayer, KeyboardFrame, KeyboardViewport } from './keyboard-geometry'

/** The longest that a phone takes to put its keyboard away. */
const KEYBOARD_MS = 400

const VIEWPORT_KEY: InjectionKey<KeyboardViewport> = Symbol('keyboard-viewport')

/** The one viewport of a page, for everything in it. The page host calls it; the parts of a page only look for it. */
export function provideKeyboardViewport(page: PageRecord): KeyboardViewport {
  // Not by its box: that changes while a page moves in.
  const viewport = createKeyboardViewport(async () => pageElement(page)?.offsetHeight ?? 0)
  provide(VIEWPORT_KEY, viewport)
  // Above the keyboard there is less room. The field that is written in has to be in what is left.
  watch(viewport.frame, (frame) => frame.keyboardOpen && focusedTextField()?.scrollIntoView({ block: 'nearest' }), {
    flush: 'post',
  })
  const removers = [pageEvents.on(page, 'show', viewport.shown), pageEvents.on(page, 'hide', viewport.hidden)]
  onBeforeUnmount(() => removers.forEach((remove) => remove()))
  return viewport
}

/** The page's viewport, wherever in the page the caller stands. Nothing outside a page. */
export const injectKeyboardViewport = (): KeyboardViewport | undefined => inject(VIEWPORT_KEY, undefined)

/** For what may also be drawn outside a page, where there is nothing to hold in its place. */
export const useKeyboardViewport = (): KeyboardViewport => injectKeyboardViewport() ?? createKeyboardViewport()

/**
 * The style of a page's root element: it ends at the keyboard, so that a composer at its lower end stays in sight.
 * While a sheet has the keyboard, it stays as it is. `AppPageShell` has it already.
 */
export function useKeyboardViewportStyle(): Readonly<Ref<CSSProperties>> {
  const { viewportStyle, backgroundStyle, inputSafeStyle } = useKeyboardViewport()
  return computed(() => ({ ...viewportStyle.value, ...backgroundStyle.value, ...inputSafeStyle.value }))
}

/**
 * Classes for a page whose layout changes in a short window. While one is set the window is only short because of the
 * keyboard, and the page keeps the layout that it had.
 */
export function useKeyboardPreserveClasses(): Readonly<Ref<Record<string, boolean>>> {
  const viewport = injectKeyboardViewport()
  return computed(() => {
    const height = viewport?.frozenHeight.value ?? 0
    const width = viewport?.frame.value.width ?? 0
    const isTallerThan = (limit: number): boolean => height > 0 && (height >= width || height > limit)
    return {
      'keyboard-preserve-720': height > 720,
      'keyboard-preserve-520': height > 520,
      'keyboard-preserve-landscape-600': isTallerThan(600),
      'keyboard-preserve-landscape-400': isTallerThan(400),
    }
  })
}

/** Lives as long as the component that is being set up. */
function createKeyboardViewport(measureRoot?: ViewportDevice['measureRoot']): KeyboardViewport & ViewportEvents {
  const viewport = createKeyboardViewportState({
    isIos: __PHONE__ ? isIosPhone() : isIosBrowser(),
    readWindowSize,
    readSafeBottom: readSafeAreaBottom,
    hideKeyboard,
    hasFocusedField: () => focusedTextField()?.closest('[inert]') === null,
    measureRoot,
    afterRender: (task) => void nextTick(task),
    afterKeyboard: (task) => void setTimeout(task, KEYBOARD_MS),
  })
  const removers: (() => void)[] = []
  onMounted(() => {
    viewport.mounted()
    removers.push(onWindowResize(viewport.windowResized), onKeyboardHeight(viewport.keyboardReported))
  })
  onUpdated(viewport.updated)
  onBeforeUnmount(() => {
    viewport.disposed()
    for (const remove of removers.splice(0)) remove()
  })
  return viewport
}

function readWindowSize(): { width: number; height: number } {
  const { windowWidth, windowHeight } = readWindowInfo()
  return { width: windowWidth, height: windowHeight }
}

function isIosPhone(): boolean {
  const system = readSystemInfo()
  return [system?.osName, system?.platform].some((name) => name?.toLowerCase() === 'ios')
}
