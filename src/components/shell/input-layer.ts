import { onBeforeUnmount, watch, type CSSProperties, type Ref } from 'vue'
import { useKeyboardViewport } from '@/platform/keyboard-viewport'

/**
 * Keeps a sheet with a text field right above the keyboard, and the page behind it as it was. The result is the style
 * of the sheet's outermost element, which must have `position: fixed`: the page is held at its old height, and on Android
 * only the window ends at the keyboard.
 */
export function useInputLayer(isActive: () => boolean, onKeyboardClosed?: () => void): Readonly<Ref<CSSProperties>> {
  const viewport = useKeyboardViewport()
  const layer = Symbol('input-layer')
  let hadKeyboard = false

  watch(isActive, (active) => (active ? viewport.lock(layer) : viewport.unlock(layer)), {
    immediate: true,
    flush: 'sync',
  })
  const stopListening = watch(
    () => [isActive(), viewport.frame.value.keyboardOpen] as const,
    ([active, isOpen]) => {
      const hasClosed = active && hadKeyboard && !isOpen
      hadKeyboard = active && isOpen
      if (hasClosed) onKeyboardClosed?.()
    },
    { immediate: true, flush: 'sync' },
  )
  onBeforeUnmount(() => {
    // Giving the page back closes the keyboard; a sheet that is already leaving needs no word of it.
    stopListening()
    viewport.unlock(layer)
  })
  return viewport.styleForLayer(layer)
}
