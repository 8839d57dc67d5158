import { onBrowserKeyboard } from './browser-keyboard'
import { shellModule } from './shell'

let isOpen = false

/** Known also to what is loaded late: the layer of messages listens from the start on. */
export const isKeyboardOpen = (): boolean => isOpen

/** Reports the soft keyboard's height in px, 0 when it is closed. Browsers that shrink their window for it report none. */
export function onKeyboardHeight(listener: (height: number) => void): () => void {
  const hear = (height: number): void => {
    isOpen = height > 0
    listener(height)
  }
  if (!__PHONE__) return onBrowserKeyboard(hear)
  return shellModule('keyboard')?.onHeight(hear) ?? (() => undefined)
}

const TEXT_FIELD =
  'textarea, [contenteditable], input:not([type=checkbox], [type=radio], [type=range], [type=button], [type=submit], [type=file])'

export const isTextField = (element: Element): boolean => element.matches(TEXT_FIELD)

/** The text field that has the keyboard. */
export function focusedTextField(): HTMLElement | undefined {
  const { activeElement } = document
  return activeElement instanceof HTMLElement && isTextField(activeElement) ? activeElement : undefined
}

/**
 * For `mousedown`. A button that took the focus would close the keyboard, and everything would move away under the finger
 * before the tap arrives.
 */
export function keepKeyboard(event: MouseEvent): void {
  const isButton = event.target instanceof Element && event.target.closest('button') !== null
  const field = focusedTextField()
  if (!isButton || !field) return
  event.preventDefault()
  // Since the field keeps the focus, nothing ends a word that is still being put together. `v-model` takes it at a change.
  field.dispatchEvent(new Event('change'))
}

export function hideKeyboard(): void {
  const keyboard = shellModule('keyboard')
  if (keyboard) keyboard.hide()
  else focusedTextField()?.blur()
}
