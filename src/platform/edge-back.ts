import { isEdgeBackSwipe, type FingerPosition } from '@/lib/edge-swipe'
import { appFrame } from './frame'
import { pressBack } from './page-host'

/** While the phone's own swipe back is off, the app answers to the same one, wherever it begins. The result ends that. */
export function followEdgeSwipe(): () => void {
  let start: FingerPosition | undefined

  const begin = ({ touches, target }: TouchEvent): void => {
    const [touch] = touches
    start = touch && touches.length === 1 ? positionOf(touch) : undefined
    // When the touched element goes away meanwhile, as signs of loading do, it alone hears the end, and the document doesn't.
    target?.addEventListener('touchend', ending, { ...options, once: true })
  }
  const forget = (): void => void (start = undefined)
  const end = ({ touches, changedTouches: [touch] }: TouchEvent): void => {
    const began = start
    forget()
    if (began && touch && touches.length === 0 && isEdgeBackSwipe(began, positionOf(touch))) void pressBack()
  }
  // The same one each time: an element keeps it only once, however many touches were cancelled there.
  const ending = { handleEvent: end }

  const following = new AbortController()
  // Nothing on the page can keep the finger to itself.
  const options = { capture: true, passive: true, signal: following.signal }
  document.addEventListener('touchstart', begin, options)
  document.addEventListener('touchend', end, options)
  document.addEventListener('touchcancel', forget, options)
  return () => following.abort()
}

/** From the app's left edge. */
function positionOf({ identifier, clientX, clientY }: Touch): FingerPosition {
  return { identifier, clientX: clientX - (appFrame()?.getBoundingClientRect().left ?? 0), clientY }
}
