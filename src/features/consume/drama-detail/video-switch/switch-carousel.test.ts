/*
 * Drives the carousel with a clock and single frames that the test controls, so movements can be
 * checked at exact moments. `drag` makes a whole gesture, and `pass` moves the time and runs at
 * most one waiting frame.
 */
import { expect, it } from 'vitest'
import { createSwitchCarousel } from './switch-carousel'

/** Cards of half a px per unit, and a clock that the test moves on. */
function openCarousel(count = 3) {
  let nowMs = 1000
  let nextFrame: ((nowMs: number) => void) | undefined
  const carousel = createSwitchCarousel({
    count: () => count,
    unit: () => 0.5,
    changed: () => undefined,
    clock: {
      now: () => nowMs,
      request: (callback) => ((nextFrame = callback), 1),
      cancel: () => (nextFrame = undefined),
    },
  })
  const pass = (ms: number): void => {
    nowMs += ms
    // The frame is taken out before it runs, because it may ask for the next one.
    const frame = nextFrame
    nextFrame = undefined
    frame?.(nowMs)
  }
  function drag(units: number, isCancelled = false): void {
    carousel.begin(100)
    // Half a px per unit: dragging 96 units moves the finger 48 px.
    carousel.move(100 + units / 2)
    carousel.end(isCancelled)
  }
  return { carousel, pass, drag, index: () => carousel.getSnapshot().index }
}

// 96 units are just enough to move on. To the right the index goes from 0 to -1, which wraps to 2.
it.each([
  ['springs back', 3, 95, false, 0],
  ['moves on to the previous card, which is the last', 3, 96, false, 2],
  ['moves on to the next card', 3, -96, false, 1],
  ['springs back when the touch was taken away', 3, -300, true, 0],
  ['stays with its only card', 1, -300, false, 0],
])('%s', (_name, count, units, isCancelled, index) => {
  const cards = openCarousel(count)
  cards.drag(units, isCancelled)
  cards.pass(300)
  expect(cards.carousel.getSnapshot()).toEqual({ index, offset: 0, dragging: false, settling: false })
})

it('slows down while it settles, and takes no taps until the finger is surely off', () => {
  const { carousel, pass, drag, index } = openCarousel()
  drag(-168)
  pass(150)
  // Half the time is over: 1 - 0.5³ = 0.875 of the way from -168 to -336, which is -315.
  expect(carousel.getSnapshot()).toMatchObject({ offset: -168 - 168 * 0.875, settling: true })
  expect([carousel.begin(0), carousel.select(0)]).toEqual([false, false])
  pass(149)
  expect(carousel.canActivate()).toBe(false)
  pass(1)
  expect([index(), carousel.canActivate(), carousel.select(-1), index()]).toEqual([1, true, true, 2])
})

it('leaves a tap to the card', () => {
  const { carousel, drag } = openCarousel()
  // Six units don't yet count as a drag, so no pause for taps follows.
  drag(6)
  expect([carousel.getSnapshot().offset, carousel.canActivate()]).toEqual([0, true])
})

it('stops at once when its list changes or it closes', () => {
  const { carousel, pass, drag, index } = openCarousel()
  drag(-200)
  carousel.reset(2)
  pass(299)
  // The reset interrupted a movement, so taps wait 300 ms from there.
  expect([index(), carousel.canActivate()]).toEqual([2, false])
  pass(1)
  carousel.dispose()
  drag(-200)
  pass(300)
  expect([index(), carousel.canActivate()]).toEqual([2, false])
})
