import { onBeforeUnmount } from 'vue'
import { onKeyboardHeight } from '@/platform/keyboard'
import { shellModule } from '@/platform/shell'
import { createKeyboardRecovery } from './keyboard-recovery'

/**
 * Listeners for a text field whose keyboard may stay away. Where none can be reported, nothing is done: a field that gets the
 * focus anew loses the word that is being put together.
 */
export function useKeyboardRecovery(): Record<string, (event: Event) => void> {
  if (!shellModule('keyboard')) return {}
  const recovery = createKeyboardRecovery<HTMLElement>({
    onRecover(field) {
      field.blur()
      field.focus()
    },
  })
  const stopListening = onKeyboardHeight(recovery.updateKeyboardHeight)
  onBeforeUnmount(() => {
    stopListening()
    recovery.dispose()
  })
  const on = (act: (field: HTMLElement) => void) => (event: Event) => {
    if (event.currentTarget instanceof HTMLElement) act(event.currentTarget)
  }
  return {
    click: on(recovery.request),
    focus: on(recovery.focus),
    blur: on(recovery.blur),
    // Typing shows that there is a keyboard, maybe an external one.
    keydown: recovery.dispose,
    compositionstart: recovery.dispose,
  }
}
