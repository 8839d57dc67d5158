import { softenEnds, stepOf } from './card-motion'

/** The finger has to go this far before the cards follow: less is a tap. */
const SLOP_PX = 8
/** What the finger did before doesn't count for its speed. */
const SPEED_WINDOW_MS = 100
/** Browsers make a tap of a drag's end at once or not at all. */
const LATE_TAP_MS = 100
/** A touchpad goes on sending long after the fingers have left it, but never pauses. */
const WHEEL_PAUSE_MS = 120
const LEAST_WHEEL_PX = 24

export interface CardDragOptions {
  canSwipe: () => boolean
  /** Where the cards rest, or will. */
  rest: () => number
  /** The last position, or none where the cards have no end. */
  last: () => number | null
  /** Takes the cards where they are. */
  hold: () => number
  drag: (position: number) => void
  /** The cards go to their place, or on by one. */
  release: (step: -1 | 0 | 1, speed: number) => void
}

interface Finger {
  readonly pointerId: number
  readonly startX: number
  readonly startY: number
  trail: { y: number; timeMs: number }[]
  /** Set once the cards follow: where they were, and where the finger was. */
  hold?: { position: number; y: number; heightPx: number }
}

/** Turns fingers, mouse and wheel on a pager into movements of its cards. */
export function createCardDrag({ canSwipe, rest, last, hold, drag, release }: CardDragOptions) {
  let finger: Finger | undefined
  let lastDragEndMs = Number.NEGATIVE_INFINITY
  let wheelPx = 0
  let lastWheelMs = Number.NEGATIVE_INFINITY

  function start({ pointerId, clientX, clientY, button, timeStamp }: PointerEvent): void {
    // One that doesn't hold the cards may have been lifted elsewhere.
    if (finger?.hold || button !== 0 || !canSwipe()) return
    finger = { pointerId, startX: clientX, startY: clientY, trail: [{ y: clientY, timeMs: timeStamp }] }
  }

  function move(event: PointerEvent, pager: HTMLElement): void {
    if (finger?.pointerId !== event.pointerId) return
    if (event.buttons === 0 || !canSwipe()) return cancel()
    remember(finger, event)
    if (!finger.hold) takeHold(finger, event, pager)
    else drag(positionFor(finger.hold, event.clientY))
  }

  function remember(moved: Finger, { clientY, timeStamp }: PointerEvent): void {
    moved.trail = moved.trail.filter(({ timeMs }) => timeStamp - timeMs < SPEED_WINDOW_MS)
    moved.trail.push({ y: clientY, timeMs: timeStamp })
  }

  function takeHold(moved: Finger, { clientX, clientY, pointerId }: PointerEvent, pager: HTMLElement): void {
    const across = Math.abs(clientX - moved.startX)
    const along = Math.abs(clientY - moved.startY)
    if (Math.max(across, along) < SLOP_PX) return
    if (across > along) {
      finger = undefined
      return
    }
    // From now on no control under the finger takes this for a tap.
    pager.setPointerCapture(pointerId)
    moved.hold = { position: hold(), y: clientY, heightPx: pager.getBoundingClientRect().height }
  }

  function positionFor({ position, y, heightPx }: NonNullable<Finger['hold']>, clientY: number): number {
    const wanted = position + (y - clientY) / heightPx
    const end = last()
    return end === null ? wanted : softenEnds(wanted, end)
  }

  function end(event: PointerEvent): void {
    if (finger?.pointerId !== event.pointerId) return
    const lifted = finger
    finger = undefined
    if (!lifted.hold) return
    lastDragEndMs = event.timeStamp
    remember(lifted, event)
    const { heightPx } = lifted.hold
    const speed = speedOf(lifted.trail) / heightPx
    const travel = (lifted.startY - event.clientY) / heightPx
    release(stepOf({ offset: positionFor(lifted.hold, event.clientY) - rest(), travel, speed }), speed)
  }

  /** The system wants the finger for itself, or the cards may not move any more. */
  function cancel(): void {
    const wasHeld = finger?.hold !== undefined
    finger = undefined
    if (wasHeld) release(0, 0)
  }

  function wheel({ deltaY, timeStamp }: WheelEvent): void {
    const isNewPush = timeStamp - lastWheelMs > WHEEL_PAUSE_MS
    lastWheelMs = timeStamp
    const before = isNewPush ? 0 : wheelPx
    wheelPx = before + deltaY
    const isEnough = Math.abs(wheelPx) >= LEAST_WHEEL_PX && Math.abs(before) < LEAST_WHEEL_PX
    if (isEnough && !finger && canSwipe()) release(wheelPx > 0 ? 1 : -1, 0)
  }

  return {
    start,
    move,
    end,
    cancel,
    wheel,
    /** The cards go their own way. */
    forget: () => void (finger = undefined),
    isDragEnd: (tap: MouseEvent): boolean => tap.timeStamp - lastDragEndMs < LATE_TAP_MS,
  }
}

/** In px per ms, upwards. */
function speedOf(trail: Finger['trail']): number {
  const [first, latest] = [trail[0], trail.at(-1)]
  return first && latest && latest.timeMs > first.timeMs ? (first.y - latest.y) / (latest.timeMs - first.timeMs) : 0
}
