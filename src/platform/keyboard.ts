import { shellModule } from './shell'

/** Reports the soft keyboard's height in px, 0 when it is closed. A browser reports none. */
export function onKeyboardHeight(listener: (height: number) => void): () => void {
  return shellModule('keyboard')?.onHeight(listener) ?? (() => undefined)
}

export function hideKeyboard(): void {
  const keyboard = shellModule('keyboard')
  if (keyboard) keyboard.hide()
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
