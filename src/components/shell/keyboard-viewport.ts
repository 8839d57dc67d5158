import {
  computed,
  getCurrentInstance,
  inject,
  nextTick,
  onBeforeUnmount,
  onMounted,
  onUpdated,
  provide,
  type CSSProperties,
  type InjectionKey,
  type Ref,
} from 'vue'
import { measureElement } from '@/platform/element-box'
import { hideKeyboard, onKeyboardHeight } from '@/platform/keyboard'
import { onHide, onShow } from '@/platform/page-host'
import { readSafeAreaBottom } from '@/platform/safe-areas'
import { onWindowResize, readSystemInfo, readWindowInfo } from '@/platform/system-info'
import type { KeyboardViewport, ViewportDevice, WindowSize } from './keyboard-geometry'
import { createKeyboardViewportState } from './keyboard-viewport-state'

export type { InputLayer, KeyboardFrame, KeyboardViewport } from './keyboard-geometry'

const VIEWPORT_KEY: InjectionKey<KeyboardViewport> = Symbol('keyboard-viewport')
const SHELL_ROOT = '.app-page-shell'

function readWindowSize(): WindowSize {
  const window = readWindowInfo()
  return { width: window.windowWidth ?? 0, height: window.windowHeight ?? 0 }
}

function isIosPhone(): boolean {
  const system = readSystemInfo()
  return [system?.osName, system?.platform].some((name) => name?.toLowerCase() === 'ios')
}

/** Call it while a component is set up: the viewport lives as long as that component and follows its page. */
export function createKeyboardViewport(rootSelector?: string): KeyboardViewport {
  const owner = getCurrentInstance()
  const measureRoot = async (): Promise<number> => {
    // The root element may be the component's own outermost one, so the search begins above it.
    const element: Node | null = owner?.vnode.el instanceof Node ? owner.vnode.el : null
    if (!rootSelector || !element?.parentElement) return 0
    return (await measureElement(element.parentElement, rootSelector))?.height ?? 0
  }
  const device: ViewportDevice = {
    isIos: isIosPhone(),
    readWindowSize,
    readSafeBottom: readSafeAreaBottom,
    hideKeyboard,
    measureRoot: rootSelector ? measureRoot : undefined,
    afterRender: (task) => void nextTick(task),
  }
  const viewport = createKeyboardViewportState(device)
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
  onShow(viewport.shown)
  onHide(viewport.hidden)
  return viewport
}

/** Offers a viewport of its own to everything inside the calling component. */
export function provideKeyboardViewport(rootSelector = SHELL_ROOT): KeyboardViewport {
  const viewport = createKeyboardViewport(rootSelector)
  provide(VIEWPORT_KEY, viewport)
  return viewport
}

export const injectKeyboardViewport = (): KeyboardViewport | undefined => inject(VIEWPORT_KEY, undefined)

/** For a page without `AppPageShell`: the style of its root element, which also carries the class `page-root`. */
export function useKeyboardViewportStyle(rootSelector: string): Readonly<Ref<CSSProperties>> {
  const viewport = provideKeyboardViewport(rootSelector)
  return computed(() => ({
    ...viewport.viewportStyle.value,
    ...viewport.backgroundStyle.value,
    ...viewport.inputSafeStyle.value,
  }))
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
