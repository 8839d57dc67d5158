import { computed, ref, shallowReactive, shallowRef, type CSSProperties, type Ref } from 'vue'

export interface WindowSize {
  width: number
  height: number
}

export interface KeyboardFrame extends WindowSize {
  /** The visible height above the keyboard is `height`; the frame always begins at the top. */
  top: number
  keyboardOpen: boolean
}

/** One sheet or dialog with a text field. */
export type InputLayer = symbol

/** The page's layout while the soft keyboard comes and goes. */
export interface KeyboardViewport {
  readonly frame: Readonly<Ref<KeyboardFrame>>
  /** The page's height from before the keyboard opened, as long as an input layer holds the page; else 0. */
  readonly frozenHeight: Readonly<Ref<number>>
  readonly keyboardHeight: Readonly<Ref<number>>
  /** Grows each time the window's size changes. */
  readonly layoutRevision: Readonly<Ref<number>>
  readonly viewportStyle: Readonly<Ref<CSSProperties>>
  readonly backgroundStyle: Readonly<Ref<CSSProperties>>
  readonly inputSafeStyle: Readonly<Ref<CSSProperties>>
  styleForLayer(layer: InputLayer): Readonly<Ref<CSSProperties>>
  lock(layer: InputLayer): void
  unlock(layer: InputLayer): void
}

export interface ViewportDevice {
  /** Only Android shrinks the window above the keyboard; iOS reports the keyboard's height and leaves the window. */
  readonly isIos: boolean
  /** Zeros when unknown. */
  readWindowSize(): WindowSize
  readSafeBottom(): number
  hideKeyboard(): void
  /** Whether a text field of the page that is shown has the focus. */
  hasFocusedField(): boolean
  /** The height of the page's root element, 0 when it is missing. Absent when there is no such element. */
  measureRoot?(): Promise<number>
  /** Runs the task once the page has been drawn anew. */
  afterRender(task: () => void): void
  /** Runs the task once a keyboard that is no longer wanted must have gone. */
  afterKeyboard(task: () => void): void
}

/** A window that is shorter by less than this has lost a browser bar, not room for a keyboard. */
const SMALLEST_KEYBOARD_PX = 80

const exactHeight = (height: number): CSSProperties => {
  const length = `${height}px`
  return { height: length, minHeight: length, maxHeight: length }
}

/** What follows from the measured heights. All of it is observable. */
export function createKeyboardGeometry(isIos: boolean) {
  const frame = shallowRef<KeyboardFrame>({ width: 0, height: 0, top: 0, keyboardOpen: false })
  const frozenHeight = ref(0)
  const rootHeight = ref(0)
  /** The window's height without a keyboard. */
  const baseline = ref(0)
  const safeBottom = ref(0)
  const frozenLayers = shallowReactive(new Map<InputLayer, CSSProperties>())

  const lostHeight = computed(() => baseline.value - frame.value.height)
  const keyboardHeight = computed(() => (frame.value.keyboardOpen ? Math.max(0, lostHeight.value) : 0))

  const viewportStyle = computed<CSSProperties>(() =>
    isIos && frame.value.keyboardOpen && rootHeight.value > 0
      ? exactHeight(Math.max(0, rootHeight.value - Math.max(0, lostHeight.value)))
      : {},
  )
  const backgroundStyle = computed<CSSProperties>(() =>
    frozenHeight.value > 0 ? { ...exactHeight(frozenHeight.value), flex: '0 0 auto', boxSizing: 'border-box' } : {},
  )
  const inputSafeStyle = computed<CSSProperties>(() => ({
    '--lumo-keyboard-safe-factor': frame.value.keyboardOpen ? 0 : 1,
    '--lumo-input-safe-bottom': frame.value.keyboardOpen
      ? '0px'
      : `max(${safeBottom.value}px, var(--lumo-safe-bottom, 0px), env(safe-area-inset-bottom, 0px))`,
  }))
  const liveLayerStyle = computed<CSSProperties>(() => ({
    ...viewportStyle.value,
    top: '0px',
    bottom: 'height' in viewportStyle.value ? 'auto' : '0px',
    ...inputSafeStyle.value,
  }))

  /** A layer that another one covers stays as it is now. */
  function freezeLayer(layer: InputLayer): void {
    const height = Math.max(0, (rootHeight.value || baseline.value) - lostHeight.value)
    frozenLayers.set(layer, {
      ...exactHeight(height),
      top: `${frame.value.top}px`,
      bottom: 'auto',
      ...inputSafeStyle.value,
    })
  }

  function setFrame(next: KeyboardFrame): void {
    const { width, height, keyboardOpen } = frame.value
    if (width === next.width && height === next.height && keyboardOpen === next.keyboardOpen) return
    frame.value = next
  }

  return {
    frame,
    frozenHeight,
    rootHeight,
    baseline,
    safeBottom,
    frozenLayers,
    keyboardHeight,
    viewportStyle,
    backgroundStyle,
    inputSafeStyle,
    styleForLayer: (layer: InputLayer) => computed(() => frozenLayers.get(layer) ?? liveLayerStyle.value),
    freezeLayer,
    setFrame,
  }
}

/** The part of the window that the keyboard leaves free, whether or not the window has already shrunk for it. */
export function visibleHeight(height: number, baseline: number, keyboard: number): number {
  const absorbed = Math.max(0, baseline - height)
  return Math.max(0, height - Math.max(0, keyboard - absorbed))
}

export const isKeyboardOpen = (height: number, baseline: number, keyboard: number): boolean =>
  keyboard > 0 || baseline - height > SMALLEST_KEYBOARD_PX
