import { isEdgeBackSwipe, type FingerPosition } from '@/lib/edge-swipe'
import { isLayerOpen } from '@/platform/layers'
import { isIosApp } from '@/platform/permissions'

/**
 * The way back on iOS, from either edge. Nothing lies below a tab page, so the phone's own swipe does nothing here. What lies
 * over the page answers to it without this. Gives the listeners for the page's root.
 */
export function useTabEdgeBack(goBack: () => void) {
  let start: { finger: FingerPosition; isFromRight: boolean } | undefined

  /** Counted from the edge that the finger came from: the app may stand in a wider window. */
  function positionOf({ currentTarget }: TouchEvent, touch: Touch, isFromRight: boolean): FingerPosition {
    const { left = 0, right = 0 } = currentTarget instanceof Element ? currentTarget.getBoundingClientRect() : {}
    const { identifier, clientX, clientY } = touch
    return { identifier, clientY, clientX: isFromRight ? right - clientX : clientX - left }
  }

  return {
    touchstart(event: TouchEvent): void {
      const [touch] = event.touches
      start = undefined
      if (!touch || event.touches.length !== 1 || isLayerOpen() || !isIosApp()) return
      const isFromRight = positionOf(event, touch, true).clientX < positionOf(event, touch, false).clientX
      start = { finger: positionOf(event, touch, isFromRight), isFromRight }
    },
    touchend(event: TouchEvent): void {
      const [touch] = event.changedTouches
      const began = start
      start = undefined
      if (!began || !touch || event.touches.length > 0) return
      if (isEdgeBackSwipe(began.finger, positionOf(event, touch, began.isFromRight))) goBack()
    },
    touchcancel: (): void => void (start = undefined),
  }
}
