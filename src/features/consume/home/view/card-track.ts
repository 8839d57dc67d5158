import { nextTick } from 'vue'
import { createGlide } from './card-motion'

const FRAME_MS = 1000 / 60

export interface CardTrackOptions {
  /** Its children are the cards, each with its index in `data-index`. */
  element: () => HTMLElement | null
  count: () => number
  /** Behind the last card comes the first one again. */
  isCircular: () => boolean
  onArrived: () => void
}

interface Trip {
  animation?: Animation
  positionAt: (elapsedMs: number) => number
}

/**
 * The cards of a pager, one above the other, moved together. Only transforms change, and what moves without a finger is an
 * animation that the compositor runs by itself: work on videos can't make it stutter.
 */
export function createCardTrack({ element, count, isCircular, onArrived }: CardTrackOptions) {
  /** Where the cards rest, or will. In a circle it grows with every round. */
  let place = 0
  let position = 0
  /** The middle of what is to be seen, now or on the way. */
  let middle = 0
  let trip: Trip | undefined

  /** In a circle a card is laid where the viewer meets it next. */
  function placeOf(index: number, around = place): number {
    return isCircular() ? index + count() * Math.round((around - index) / count()) : index
  }

  function layOut(): void {
    for (const card of element()?.children ?? []) {
      if (!(card instanceof HTMLElement)) continue
      card.style.transform = `translateY(${placeOf(Number(card.dataset.index), middle) * 100}%)`
    }
  }

  function show(next: number, nextMiddle = next): void {
    const hasChangedSides = isCircular() && halfOf(middle) !== halfOf(nextMiddle)
    position = next
    middle = nextMiddle
    if (hasChangedSides) layOut()
    element()?.style.setProperty('transform', `translateY(${-position * 100}%)`)
  }

  /** Takes the cards where they are, also on their way. */
  function hold(): number {
    const { animation, positionAt } = trip ?? {}
    trip = undefined
    if (animation) {
      show(positionAt?.(Number(animation.currentTime ?? 0)) ?? position)
      animation.cancel()
    }
    return position
  }

  function arriveAfter(own: Trip, end: Promise<unknown>): void {
    trip = own
    end.then(
      () => {
        if (trip !== own) return
        trip = undefined
        onArrived()
      },
      () => undefined,
    )
  }

  function jump(to: number): void {
    hold()
    place = to
    show(place)
    arriveAfter({ positionAt: () => place }, nextTick())
  }

  /** Resolves once the movement is on the screen: work before that would delay it. */
  async function glide(to: number, durationMs: number, speed = 0): Promise<void> {
    const track = element()
    if (!track || durationMs <= 0) return jump(to)
    const from = hold()
    place = to
    // The animation lies over this and uncovers it at its end.
    show(place, (from + place) / 2)
    const positionAt = createGlide({ from, to, speed, durationMs })
    const animation = track.animate(keyframesOf(positionAt, durationMs, track.offsetHeight), durationMs)
    // Else it would wait for the compositor, and the cards would stop for two frames as the finger leaves them.
    animation.startTime = animation.timeline?.currentTime ?? null
    arriveAfter({ animation, positionAt }, animation.finished)
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  }

  return {
    placeOf,
    layOut,
    hold,
    drag: (to: number) => show(to),
    jump,
    glide,
    getPlace: () => place,
    isMoving: () => trip !== undefined,
  }
}

/** Cards change sides half a round away from themselves, which is at a half or a whole position. */
const halfOf = (position: number): number => Math.floor(position * 2)

/** In pixels: a percentage of the element's own size would keep some browsers from leaving it to the compositor. */
function keyframesOf(positionAt: (elapsedMs: number) => number, durationMs: number, heightPx: number): Keyframe[] {
  const steps = Math.ceil(durationMs / FRAME_MS)
  return Array.from({ length: steps + 1 }, (_, step) => {
    const position = positionAt((step / steps) * durationMs)
    return { transform: `translateY(${-position * heightPx}px)` }
  })
}
