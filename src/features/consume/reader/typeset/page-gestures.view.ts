/*
 * Turns touches, mouse presses and keys on the text window into calls on `PageTurning`. Touch and
 * mouse share one path of begin, move, and end or cancel, and one `drag` record that is undefined
 * between gestures. The functions of page-drag decide on the axis, the turn and the tap; this code
 * feeds them points and acts on the answer. Keys go around the drag and turn or toggle directly.
 * The listeners end with the signal, and the returned functions let the owner look at a gesture or
 * drop it.
 */
import { appFrame } from '@/platform/frame'
import type { TurnDirection } from '../reader-text-records'
import { beginDrag, followDrag, isTap, turnOf, type PageDrag, type Point } from './page-drag'
import { isTextSelected } from './text-selection.view'

/** Along the sides of the screen, where phones have their own gestures. */
const EDGE_PX = 24

export interface PageTurning {
  /** Neither touches nor keys reach the text. */
  isBlocked(): boolean
  isMoving(): boolean
  isPaged(): boolean
  begin(): void
  /** The page follows the finger. */
  drag(dx: number): void
  /** Back to where the page was. */
  settle(): void
  turn(direction: TurnDirection): void
  toggle(): void
}

/** Turns pages by touch, mouse and keys. */
export function attachPageGestures(textWindow: HTMLElement, signal: AbortSignal, turning: PageTurning) {
  let drag: PageDrag | undefined

  const isHorizontal = (): boolean => drag?.axis === 'horizontal'

  function begin(point: Point): void {
    // Cleared first, so that a refused touch leaves no older drag behind. Its moves and its end
    // then do nothing.
    drag = undefined
    if (turning.isBlocked() || turning.isMoving() || isTextSelected() || isAtEdge(point.x)) return
    turning.begin()
    drag = beginDrag(point)
  }

  function move(point: Point): void {
    if (!drag) return
    // A block or a selection may come in the middle of a drag; the page then goes back instead of
    // staying half turned.
    if (turning.isBlocked() || isTextSelected()) return cancel()
    drag = followDrag(drag, point, turning.isPaged())
    // The page stays put until the drag is known to go sideways. In scrolled text it never is,
    // since `isPaged` is passed on as `canTurn`.
    if (!isHorizontal()) return
    textWindow.classList.add('is-dragging')
    turning.drag(drag.dx)
  }

  function end(point: Point): void {
    // The finger may lift at a point that no move has reported. This last move can also cancel the
    // drag, and then there is nothing left to end.
    move(point)
    const ended = drop()
    if (!ended) return
    const { left, width } = textWindow.getBoundingClientRect()
    const direction = turnOf(ended, point.at, width)
    if (direction) turning.turn(direction)
    else if (ended.axis === 'horizontal') turning.settle()
    else if (isTap(ended, point, left, width)) turning.toggle()
  }

  function cancel(): void {
    // Only a sideways drag has moved the page, so only that needs settling.
    if (drop()?.axis === 'horizontal') turning.settle()
  }

  // Forgets the gesture without moving the page. A caller from outside has to bring the page to
  // rest itself.
  function drop(): PageDrag | undefined {
    const dropped = drag
    drag = undefined
    textWindow.classList.remove('is-dragging')
    return dropped
  }

  // The style leaves everything sideways to this module, so no touch has to wait for it.
  const listen = (name: 'touchstart' | 'touchmove' | 'touchend', follow: (event: TouchEvent) => void): void =>
    textWindow.addEventListener(name, follow, { signal, passive: true })
  // A second finger cancels the drag, and lifting it doesn't revive the drag.
  const withOneFinger = (follow: (point: Point) => void) => (event: TouchEvent) => {
    const [finger] = event.touches
    if (finger && event.touches.length === 1) follow(pointOf(event, finger))
    else cancel()
  }
  listen('touchstart', withOneFinger(begin))
  listen('touchmove', withOneFinger(move))
  // The lifted finger is no longer among `touches`, so it is taken from `changedTouches`.
  listen('touchend', (event) => {
    const [finger] = event.changedTouches
    if (finger) end(pointOf(event, finger))
  })
  textWindow.addEventListener('touchcancel', cancel, { signal })
  textWindow.addEventListener('pointercancel', cancel, { signal })
  attachMouse(textWindow, signal, { begin, move, end, cancel, isPaged: turning.isPaged })

  attachKeys(textWindow, signal, turning)

  return { drop, isHorizontal, isActive: () => drag !== undefined }
}

function attachKeys(textWindow: HTMLElement, signal: AbortSignal, turning: PageTurning): void {
  textWindow.addEventListener(
    'keydown',
    (event) => {
      if (turning.isBlocked() || event.shiftKey || event.altKey || event.ctrlKey || event.metaKey) return
      if (event.key === 'Enter') return turning.toggle()
      const direction = ({ ArrowLeft: -1, ArrowRight: 1 } as const)[event.key]
      // Scrolled text leaves the arrow keys to the browser, because `preventDefault` is not
      // reached.
      if (!direction || !turning.isPaged()) return
      event.preventDefault()
      turning.turn(direction)
    },
    { signal },
  )
}

interface MouseGestures {
  begin(point: Point): void
  move(point: Point): void
  end(point: Point): void
  cancel(): void
  isPaged(): boolean
}

/** Dragged over a page, a mouse turns it; over scrolled text, it selects. That would fail if the window took the pointer. */
function attachMouse(textWindow: HTMLElement, signal: AbortSignal, gestures: MouseGestures): void {
  let isPressed = false
  const listen = (
    target: EventTarget,
    name: 'pointerdown' | 'pointermove' | 'pointerup',
    follow: (event: PointerEvent) => void,
  ): void =>
    target.addEventListener(
      name,
      (event) => event instanceof PointerEvent && event.pointerType !== 'touch' && follow(event),
      { signal },
    )

  listen(textWindow, 'pointerdown', (event) => {
    if (event.button !== 0) return
    isPressed = true
    gestures.begin(pointOf(event, event))
  })
  // Listening on the document keeps the drag going, and notices the release, when the mouse has
  // left the text window.
  listen(document, 'pointermove', (event) => isPressed && gestures.move(pointOf(event, event)))
  listen(document, 'pointerup', (event) => {
    if (isPressed) gestures.end(pointOf(event, event))
    isPressed = false
  })
  // A double click selects a word.
  textWindow.addEventListener(
    'mousedown',
    ({ detail }) => {
      // The second press has already begun a drag on `pointerdown`. Clearing `isPressed` here also
      // lets `selectstart` through, which a single press on a page prevents.
      if (detail < 2) return
      isPressed = false
      gestures.cancel()
    },
    { signal },
  )
  textWindow.addEventListener('selectstart', (event) => isPressed && gestures.isPaged() && event.preventDefault(), {
    signal,
  })
}

const pointOf = ({ timeStamp }: Event, { clientX, clientY }: { clientX: number; clientY: number }): Point => ({
  x: clientX,
  y: clientY,
  at: timeStamp,
})

/**
 * Without a frame no place counts as the edge. In a frame from 0 to 390, x = 23 is at the edge and
 * x = 24 is not.
 */
function isAtEdge(x: number): boolean {
  const frame = appFrame()?.getBoundingClientRect()
  return frame !== undefined && (x - frame.left < EDGE_PX || frame.right - x < EDGE_PX)
}
