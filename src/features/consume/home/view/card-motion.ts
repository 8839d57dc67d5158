/** Positions count cards from the first one: 2.5 is half way between the third and the fourth. Speeds are cards per ms. */

/** Faster than this is a flick, which needs no distance. */
const FLICK_SPEED = 0.0004
/** A slow finger has to bring the next card this far. */
const LEAST_DISTANCE = 0.3
/** How much of a pull beyond an end is seen at first. */
const END_SOFTNESS = 0.5
/** The spring has come to rest, to less than a pixel, after so many of its own time units. */
const REST_TIME = 10

export interface Release {
  /** How far the cards are from where they rested. */
  offset: number
  /** How far the finger has gone, and how fast it was in the end. */
  travel: number
  speed: number
}

/** By how many cards a swipe moves on: never more than one. */
export function stepOf({ offset, travel, speed }: Release): -1 | 0 | 1 {
  if (Math.abs(speed) < FLICK_SPEED) return Math.abs(offset) > LEAST_DISTANCE ? signOf(offset) : 0
  // A flick back keeps the card.
  return signOf(speed) === signOf(travel) ? signOf(speed) : 0
}

const signOf = (value: number): -1 | 0 | 1 => (value > 0 ? 1 : value < 0 ? -1 : 0)

/** Beyond the first and the last card the finger meets more and more resistance. */
export function softenEnds(position: number, last: number): number {
  const inside = Math.min(last, Math.max(0, position))
  const beyond = Math.abs(position - inside)
  return inside + signOf(position - inside) * (1 - 1 / (1 + beyond * END_SOFTNESS))
}

export interface Glide {
  from: number
  to: number
  /** What the finger gave them. */
  speed: number
  durationMs: number
}

/** The way of a soft spring that goes on as fast as the finger was, and never swings beyond its end. */
export function createGlide({ from, to, speed, durationMs }: Glide): (elapsedMs: number) => number {
  const stiffness = REST_TIME / durationMs
  const distance = from - to
  const pull = speed + stiffness * distance
  const push = pull * distance < 0 ? 0 : pull
  return (elapsedMs) =>
    elapsedMs >= durationMs ? to : to + (distance + push * elapsedMs) * Math.exp(-stiffness * elapsedMs)
}

/** Whether a card is at most so many cards away from the current one; in a circle also around its ends. */
export function isWithinReach(index: number, current: number, count: number, isCircular: boolean, reach: number) {
  const distance = Math.abs(index - current)
  return distance <= reach || (isCircular && count - distance <= reach)
}
