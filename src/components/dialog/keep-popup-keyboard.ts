import { focusedTextField } from '@/platform/keyboard'

/** For `mousedown`. A tap beside the field would close the keyboard, and the popup with it, before the tap arrives. */
export function keepPopupKeyboard(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.matches('input, textarea')) return
  event.preventDefault()
  // Since the field keeps the focus, nothing ends a word that is still being put together.
  focusedTextField()?.dispatchEvent(new Event('input'))
}
