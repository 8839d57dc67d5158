import { DOUBLE_TAP_MS, SAME_PLACE_PX } from '@/lib/double-tap'
import { focusedTextField, isKeyboardOpen, isTextField } from './keyboard'

/** The last tap that counted: what lay there, and what it said. */
interface Tap {
  x: number
  y: number
  liftedAtMs: number
  button: Element | null
  words: string
}
let lastTap: Tap = { x: 0, y: 0, liftedAtMs: -Infinity, button: null, words: '' }
let isSecondTap = false

let isFinger = false
let pressedAt = { x: 0, y: 0 }
let pressedButton: Element | null = null
/** The one on which a finger rests for so long that the browser asks for a menu. */
let heldButton: Element | null = null

/** The one above whose open keyboard a finger came down. */
let typedField: HTMLElement | undefined

/** The second of two quick taps is for what the first one hit, and a long press on a button is a tap. */
export function guardButtons(): void {
  document.addEventListener('pointerdown', notePress, true)
  document.addEventListener('pointercancel', () => void (heldButton = null))
  document.addEventListener('click', dropSecondTap, true)
  document.addEventListener('contextmenu', holdButton)
  document.addEventListener('touchend', tapHeldButton)
}

const buttonAround = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target.closest('button, label') : null

/** Only letters: numbers count along with the taps. What has no words, such as a heart, may be tapped as quickly as one can. */
const wordsOf = (button: Element | null): string => button?.textContent.replace(/\P{L}/gu, '') ?? ''

/** A busy phone tells late of taps, so each event's own time counts. */
function notePress({ clientX, clientY, timeStamp, pointerType, target }: PointerEvent): void {
  const isNear = Math.hypot(clientX - lastTap.x, clientY - lastTap.y) < SAME_PLACE_PX
  isSecondTap = isNear && timeStamp - lastTap.liftedAtMs < DOUBLE_TAP_MS
  isFinger = pointerType === 'touch'
  pressedAt = { x: clientX, y: clientY }
  pressedButton = buttonAround(target)
  heldButton = null
  // A field keeps its focus when somebody closes the keyboard.
  typedField = isKeyboardOpen() ? focusedTextField() : undefined
}

/** Looks where the first tap was: the second may have hit the button beside it. */
function isReplaced({ x, y, button, words }: Tap): boolean {
  return words !== '' && (buttonAround(document.elementFromPoint(x, y)) !== button || wordsOf(button) !== words)
}

function dropSecondTap(event: MouseEvent): void {
  // Keys and screen readers press without a place.
  if (event.detail === 0) return
  if (isSecondTap && isReplaced(lastTap)) {
    event.preventDefault()
    event.stopImmediatePropagation()
    return
  }
  const button = buttonAround(event.target)
  lastTap = { x: event.clientX, y: event.clientY, liftedAtMs: event.timeStamp, button, words: wordsOf(button) }
}

/** After half a second Android asks for a menu, and clicks nothing. What has a long press of its own has prevented that. */
function holdButton(event: MouseEvent): void {
  const { target } = event
  const button = buttonAround(target)
  if (!isFinger || !button || event.defaultPrevented || (target instanceof Element && isTextField(target))) return
  // A finger beside a button counts as on it. What has come under a resting finger was never pressed.
  if (pressedButton && pressedButton !== button) return
  event.preventDefault()
  heldButton = button
  // By now the browser has given the focus to the button. The keyboard would close, and the button move from under the finger.
  typedField?.focus({ preventScroll: true })
}

function tapHeldButton(event: TouchEvent): void {
  const [finger] = event.changedTouches
  if (!finger || !heldButton || heldButton.matches(':disabled') || event.defaultPrevented) return
  const { clientX, clientY } = finger
  // Whoever rests first may then turn to the next ticket, or drag a card along with its buttons.
  if (Math.hypot(clientX - pressedAt.x, clientY - pressedAt.y) > SAME_PLACE_PX) return
  const target = document.elementFromPoint(clientX, clientY)
  if (!target || !heldButton.contains(target)) return
  // No browser may click once more.
  event.preventDefault()
  target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1, clientX, clientY }))
}
