import type { TurnDirection } from '../reader-text-records'

/** Here a finger has decided where it goes. */
const DECISION_PX = 10
/** A finger that rests this long first wants to select text. */
const REST_MS = 500
const RESISTANCE = 0.22
const TURN_SHARE = 0.25
const FLING = { withinMs: 100, speed: 0.5, distance: 24 }
/** The middle of the window, as shares of its width. */
const TAP_FROM = 0.2
const TAP_TO = 0.8

export interface Point {
  x: number
  y: number
  /** In milliseconds. */
  at: number
}

/** A finger or mouse on the text. */
export interface PageDrag {
  start: Point
  axis: 'undecided' | 'horizontal' | 'vertical'
  /** Where it last moved sideways. */
  last: Point
  /** Sideways, in px per ms. */
  velocity: number
  dx: number
}

export const beginDrag = (start: Point): PageDrag => ({ start, axis: 'undecided', last: start, velocity: 0, dx: 0 })

export function followDrag(drag: PageDrag, point: Point, canTurn: boolean): PageDrag {
  const dx = point.x - drag.start.x
  const axis = drag.axis === 'undecided' ? axisOf(drag, point, canTurn) : drag.axis
  if (axis !== 'horizontal') return { ...drag, axis }
  const { last } = drag
  if (point.x === last.x) return { ...drag, axis, dx }
  const velocity = point.at > last.at ? (point.x - last.x) / (point.at - last.at) : drag.velocity
  return { ...drag, axis, dx, velocity, last: point }
}

function axisOf({ start }: PageDrag, point: Point, canTurn: boolean): PageDrag['axis'] {
  const [dx, dy] = [Math.abs(point.x - start.x), Math.abs(point.y - start.y)]
  if (Math.hypot(dx, dy) <= DECISION_PX) return 'undecided'
  return canTurn && point.at - start.at <= REST_MS && dx > 1.5 * dy ? 'horizontal' : 'vertical'
}

/** How far the page follows the finger. It gives way less where there is no other page. */
export function displacementOf(dx: number, page: number, pages: number, stride: number): number {
  const isHeldBack = dx > 0 ? page === 0 : page === pages - 1
  return Math.max(-stride, Math.min(stride, dx)) * (isHeldBack ? RESISTANCE : 1)
}

/** Which way the page is turned when the finger leaves, if at all. */
export function turnOf(
  { axis, dx, velocity, last }: PageDrag,
  endedAt: number,
  width: number,
): TurnDirection | undefined {
  if (axis !== 'horizontal') return undefined
  const isFlung =
    endedAt - last.at < FLING.withinMs &&
    Math.abs(velocity) > FLING.speed &&
    Math.abs(dx) > FLING.distance &&
    velocity > 0 === dx > 0
  if (!isFlung && Math.abs(dx) < width * TURN_SHARE) return undefined
  return dx < 0 ? 1 : -1
}

/** A short touch in the middle of the window, whose left edge and width are given. */
export function isTap({ start }: PageDrag, end: Point, left: number, width: number): boolean {
  const share = (end.x - left) / width
  const isStill = Math.hypot(end.x - start.x, end.y - start.y) < DECISION_PX
  return isStill && end.at - start.at <= REST_MS && share >= TAP_FROM && share <= TAP_TO
}
