const FOCUSABLE = '[tabindex="0"], input, textarea, select, button, a[href]'

/** Tab goes round inside the dialog. */
export function trapDialogFocus(event: KeyboardEvent, dialog: HTMLElement | null): void {
  if (event.key !== 'Tab' || !dialog) return
  const stops = Array.from(dialog.querySelectorAll<HTMLElement>(FOCUSABLE)).filter(canTakeFocus)
  const [first, last] = [stops[0], stops.at(-1)]
  const focused = stops.findIndex((stop) => stop === document.activeElement)
  const leaves = focused < 0 || (event.shiftKey ? focused === 0 : focused === stops.length - 1)
  if (!leaves) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next?.focus()
}

function canTakeFocus(element: HTMLElement): boolean {
  const isDisabled = element.matches(':disabled, [aria-disabled="true"]')
  return element.tabIndex >= 0 && !isDisabled && element.getClientRects().length > 0
}

export interface DialogFocusOptions {
  /** What the dialog offers first. */
  first(dialog: HTMLElement): HTMLElement | null
  onEscape(): void
}

/** Brings the focus into a dialog and keeps it there. The result gives it back to where it was. */
export function holdDialogFocus(dialog: HTMLElement, { first, onEscape }: DialogFocusOptions): () => void {
  const before = document.activeElement
  const onKeydown = (event: KeyboardEvent): void => {
    // A covered page's dialog is still in the document.
    if (dialog.closest('[inert]')) return
    if (event.key === 'Escape') {
      event.preventDefault()
      onEscape()
    }
    trapDialogFocus(event, dialog)
  }
  document.addEventListener('keydown', onKeydown)
  first(dialog)?.focus()
  return () => {
    document.removeEventListener('keydown', onKeydown)
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
  }
}
