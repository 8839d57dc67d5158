import { isEdgeBackSwipe, type FingerPosition } from '@/lib/edge-swipe'
import { usePagePopGestureLock } from '@/platform/page-pop-gesture'

/**
 * While iOS' own swipe back is off, the page answers to the same swipe itself: it has more to close than the page. Gives
 * the listeners for the page's root.
 */
export function useEdgeBack(isLocked: () => boolean, goBack: () => void) {
  const { isHeld } = usePagePopGestureLock(isLocked)
  let start: FingerPosition | undefined

  return {
    touchstart(event: TouchEvent): void {
      const [touch] = event.touches
      const isSingle = event.touches.length === 1 && isHeld()
      start = touch && isSingle ? positionOf(touch) : undefined
    },
    touchend({ touches, changedTouches }: TouchEvent): void {
      const [touch] = changedTouches
      const began = start
      start = undefined
      if (began && touch && touches.length === 0 && isEdgeBackSwipe(began, positionOf(touch))) goBack()
    },
    touchcancel: () => void (start = undefined),
  }
}

const positionOf = ({ identifier, clientX, clientY }: Touch): FingerPosition => ({ identifier, clientX, clientY })
