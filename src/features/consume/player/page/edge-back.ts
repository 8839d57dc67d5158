import { isEdgeBackSwipe, type FingerPosition } from '@/lib/edge-swipe'
import { onHide, onReady, pageElement, usePage } from '@/platform/page-host'
import { usePagePopGestureLock } from '@/platform/page-pop-gesture'

/**
 * While iOS' own swipe back is off, the page answers to the same swipe itself: it has more to close than the page. The
 * finger may come from anywhere at the edge, also from a sheet.
 */
export function useEdgeBack(isLocked: () => boolean, goBack: () => void): void {
  const page = usePage()
  const { isHeld } = usePagePopGestureLock(isLocked)
  let start: FingerPosition | undefined

  function begin(event: TouchEvent): void {
    const [touch] = event.touches
    const isSingle = event.touches.length === 1 && isHeld()
    start = touch && isSingle ? positionOf(touch) : undefined
  }

  function end({ touches, changedTouches }: TouchEvent): void {
    const [touch] = changedTouches
    const began = start
    forget()
    if (began && touch && touches.length === 0 && isEdgeBackSwipe(began, positionOf(touch))) goBack()
  }

  const forget = (): void => void (start = undefined)

  onReady(() => {
    const root = pageElement(page)
    root?.addEventListener('touchstart', begin, { passive: true })
    root?.addEventListener('touchend', end)
    root?.addEventListener('touchcancel', forget)
  })
  onHide(forget)
}

const positionOf = ({ identifier, clientX, clientY }: Touch): FingerPosition => ({ identifier, clientX, clientY })
