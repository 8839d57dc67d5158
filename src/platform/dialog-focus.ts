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

/** In order of opening. */
const openDialogs = new Set<HTMLElement>()

/** Only the newest dialog hears keys. Those of covered pages are still in the document. */
const topDialog = (): HTMLElement | undefined => [...openDialogs].filter((one) => !one.closest('[inert]')).at(-1)

export const isDialogOpen = (): boolean => topDialog() !== undefined

/** Brings the focus into a dialog and keeps it there. The result gives it back to where it was. */
export function holdDialogFocus(dialog: HTMLElement, { first, onEscape }: DialogFocusOptions): () => void {
  const before = document.activeElement
  const onKeydown = (event: KeyboardEvent): void => {
    // A field above the dialog may have used the key already.
    if (event.defaultPrevented || topDialog() !== dialog) return
    if (event.key === 'Escape') {
      event.preventDefault()
      onEscape()
    }
    trapDialogFocus(event, dialog)
  }
  openDialogs.add(dialog)
  document.addEventListener('keydown', onKeydown)
  // A sheet that still rises is out of sight, and the browser would move the page to show it.
  first(dialog)?.focus({ preventScroll: true })
  return () => {
    openDialogs.delete(dialog)
    document.removeEventListener('keydown', onKeydown)
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true })
  }
}
