import { isWordKey } from '@/lib/input-event'
import { hideKeyboard } from './keyboard'

/** Lets the key "done" close the keyboard, which no phone does by itself. In a form it sends the text. */
export function obeyDoneKey(): void {
  document.addEventListener('keydown', (event) => {
    const { target, key, defaultPrevented } = event
    if (key !== 'Enter' || isWordKey(event) || defaultPrevented) return
    const isField = target instanceof HTMLInputElement && target.matches('[enterkeyhint="done"]')
    if (isField && !target.form) hideKeyboard()
  })
}
