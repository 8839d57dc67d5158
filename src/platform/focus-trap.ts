/**
 * Keeps the focus going round inside one element. trapFocus collects the stops anew at each Tab,
 * so fields that appear or get disabled are noticed, and between two inner stops the browser moves
 * the focus itself.
 */
const FOCUSABLE = '[tabindex="0"], input, textarea, select, button, a[href]'

/** Tab goes round inside the element. */
export function trapFocus(event: KeyboardEvent, element: HTMLElement | null): void {
  if (event.key !== 'Tab' || !element) return
  const stops = focusStopsIn(element)
  const [first, last] = [stops[0], stops.at(-1)]
  const focused = stops.findIndex((stop) => stop === document.activeElement)
  // Focus outside the list gives -1 and is brought in. Without any stops it just stays put.
  const leaves = focused < 0 || (event.shiftKey ? focused === 0 : focused === stops.length - 1)
  if (!leaves) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next?.focus()
}

/** What Tab stops at, in its order. */
export const focusStopsIn = (element: HTMLElement): HTMLElement[] =>
  Array.from(element.querySelectorAll<HTMLElement>(FOCUSABLE)).filter(canTakeFocus)

function canTakeFocus(element: HTMLElement): boolean {
  const isDisabled = element.matches(':disabled, [aria-disabled="true"]')
  return element.tabIndex >= 0 && !isDisabled && element.getClientRects().length > 0
}
