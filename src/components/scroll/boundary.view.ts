/*
 * Scrolls a body by touch in script where the browser lacks `overscroll-behavior-y: none`, so that
 * it stops at its ends. A touch start halts any momentum and may open a drag; the moves settle its
 * direction, scroll and measure speed; the end may pass that speed on to coasting. The handlers
 * share the one drag, and while there is none the gesture is left to the platform.
 */
import type { ViewContext, ViewModule } from '@/platform/view-link'
import { createCoasting } from './coasting'

export interface BoundaryWatched {
  body: { id: string; isInsideScrollView: boolean }
}

/** Below this a finger hasn't decided where it goes. */
const DECISION_PX = 4
/** A finger that rested before it left means to stop. */
const REST_MS = 75

/**
 * Distances are in pixels, times in milliseconds, and the velocity in pixels per millisecond,
 * positive when the finger moves up. A direction, once decided, holds until the drag ends.
 */
interface Drag {
  startX: number
  lastY: number
  lastAt: number
  direction: 'undecided' | 'vertical' | 'horizontal'
  velocity: number
}

/** Keeps a scrolling body from bouncing. */
export function boundaryView({ page }: ViewContext<object>): ViewModule<BoundaryWatched> {
  let detach: (() => void) | undefined

  return {
    change(_name, { id, isInsideScrollView }) {
      // Attaches once. If an element wasn't found or the browser needs no help, `detach` is still
      // undefined and the next change tries again.
      if (detach) return
      const body = page.find(id)
      // The search starts at the parent, so the body can't be taken for its own scroller.
      const scroller = isInsideScrollView ? body?.parentElement?.closest<HTMLElement>('.lumo-scroll-body') : body
      if (body && scroller) detach = attachScrollBoundary(body, scroller)
    },
    destroy: () => detach?.(),
  }
}

/** Scrolls by hand where the web view can't be told not to bounce. Everywhere else it does nothing. */
export function attachScrollBoundary(body: HTMLElement, scroller = body): (() => void) | undefined {
  if (CSS.supports('overscroll-behavior-y', 'none')) return undefined
  const coasting = createCoasting(scroller)
  let drag: Drag | undefined

  function start(event: TouchEvent): void {
    coasting.stop()
    drag = undefined
    const touch = event.touches[0]
    // A second finger also fires a touch start, which drops the drag and leaves the gesture to the
    // platform.
    if (event.touches.length !== 1 || !touch || !canScroll(scroller) || isForText(event.target)) return
    drag = { startX: touch.clientX, lastY: touch.clientY, lastAt: event.timeStamp, direction: 'undecided', velocity: 0 }
  }

  function move(event: TouchEvent): void {
    const touch = event.touches[0]
    // A move that can't be cancelled is already being scrolled by the platform; scrolling here too
    // would move the content twice.
    if (!drag || !touch || event.touches.length !== 1 || !event.cancelable) return
    const step = drag.lastY - touch.clientY
    // `lastY` stays at the start while undecided, so small steps add up: from 300 to 298 is 2 and
    // undecided, then 295 gives 5 and the whole 5 pixels are scrolled.
    if (drag.direction === 'undecided') drag.direction = directionOf(Math.abs(touch.clientX - drag.startX), step)
    if (drag.direction !== 'vertical') return
    event.preventDefault()
    coasting.scrollBy(step)
    // 24 pixels in 16 ms give 1.5. The minimum of 1 ms avoids dividing by zero when two events
    // carry the same time.
    drag.velocity = step / Math.max(1, event.timeStamp - drag.lastAt)
    drag.lastAt = event.timeStamp
    drag.lastY = touch.clientY
  }

  function end(event: TouchEvent): void {
    // `lastAt` is the time of the last vertical move, so the difference is how long the finger
    // rested.
    const isFlung = drag?.direction === 'vertical' && event.timeStamp - drag.lastAt <= REST_MS
    if (drag && isFlung && !matchMedia('(prefers-reduced-motion: reduce)').matches) coasting.start(drag.velocity)
    drag = undefined
  }

  // The platform has taken the touch away, so unlike at a normal end no momentum follows.
  function cancel(): void {
    coasting.stop()
    drag = undefined
  }

  // Only the move may stop the platform's own scrolling; the others must never delay it.
  body.addEventListener('touchstart', start, { passive: true })
  body.addEventListener('touchmove', move, { passive: false })
  body.addEventListener('touchend', end, { passive: true })
  body.addEventListener('touchcancel', cancel, { passive: true })
  return () => {
    coasting.stop()
    body.removeEventListener('touchstart', start)
    body.removeEventListener('touchmove', move)
    body.removeEventListener('touchend', end)
    body.removeEventListener('touchcancel', cancel)
  }
}

function directionOf(sideways: number, step: number): Drag['direction'] {
  // Sideways 3 with a step of -6 is vertical. A tie such as 5 and 5 counts as horizontal and stays
  // with the platform.
  if (sideways < DECISION_PX && Math.abs(step) < DECISION_PX) return 'undecided'
  return Math.abs(step) > sideways ? 'vertical' : 'horizontal'
}

function canScroll(scroller: HTMLElement): boolean {
  return ['auto', 'scroll'].includes(getComputedStyle(scroller).overflowY)
}

/** Text fields and selections keep the platform's own gestures. */
function isForText(target: EventTarget | null): boolean {
  const isField = target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null
  return isField || getSelection()?.type === 'Range'
}
