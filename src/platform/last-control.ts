import { focusedTextField, isTextField } from './keyboard'

const CONTROLS = 'button, a[href], input, textarea, select, [role="button"], [role="tab"], [role="link"]'

let last: HTMLElement | undefined

/**
 * What somebody has used last, as long as it is there: iPhones give the focus to no button that is tapped. A text field that
 * was left is none, since its keyboard would rise again.
 */
export function lastControl(): HTMLElement | undefined {
  if (!last?.isConnected) return undefined
  return isTextField(last) && last !== focusedTextField() ? undefined : last
}

function note({ target }: Event): void {
  if (target instanceof Element) last = target.closest<HTMLElement>(CONTROLS) ?? last
}

for (const sign of ['focusin', 'click']) document.addEventListener(sign, note, true)
