/*
 * Turns strokes of a finger or the mouse into single steps by comparing where a stroke ended with
 * where it began. The handlers share the starting point, which is null when no stroke counts, and
 * the time until which clicks are held back.
 */
import { monotonicNowMs } from '@/platform/clock'
import { swipeDirection } from './stage-actions'

const TAP_GUARD_MS = 300

/** Leads from step to step by a stroke over the screen. Buttons under the finger aren't pressed by it. */
export function useStageSwipe(isLocked: () => boolean, swipe: (direction: -1 | 1) => void) {
  let start: { x: number; y: number } | null = null
  let guardedUntil = 0

  function begin({ clientX: x, clientY: y }: Pick<Touch, 'clientX' | 'clientY'>, target: EventTarget | null): void {
    const row = target instanceof Element ? target.closest('[data-scrolls]') : null
    // A row wider than its box scrolls sideways itself, so a stroke that begins there must not
    // change the step as well.
    const isRowsOwn = row !== null && row.scrollWidth > row.clientWidth
    start = isLocked() || isRowsOwn ? null : { x, y }
  }

  function end({ clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>): void {
    const from = start
    start = null
    // The lock is asked for again, as it may have come during the stroke.
    if (!from || isLocked()) return
    const direction = swipeDirection(clientX - from.x, clientY - from.y)
    if (direction === 0) return
    // The click that follows the release would otherwise press the button under the finger.
    guardedUntil = monotonicNowMs() + TAP_GUARD_MS
    swipe(direction)
  }

  const forget = (): void => void (start = null)

  return {
    touchstart: (event: TouchEvent): void => void (event.touches[0] && begin(event.touches[0], event.target)),
    touchend: (event: TouchEvent): void => void (event.changedTouches[0] && end(event.changedTouches[0])),
    touchcancel: forget,
    mousedown: (event: MouseEvent): void => void (event.button === 0 && begin(event, event.target)),
    mouseup: end,
    mouseleave: forget,
    /** In the capture phase: before any button hears of it. */
    guardClick(event: MouseEvent): void {
      if (monotonicNowMs() < guardedUntil) event.stopPropagation()
    },
  }
}
