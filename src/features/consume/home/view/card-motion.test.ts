/*
 * Checks the pure arithmetic of the pager with plain numbers: the step after a release, the course
 * of a glide, the resistance at the ends and the reach around the current card.
 */
import { expect, it } from 'vitest'
import { createGlide, isWithinReach, softenEnds, stepOf } from './card-motion'

it.each([
  ['a flick needs no distance', { offset: 0.05, travel: 0.05, speed: 0.001 }, 1],
  ['a flick back stays', { offset: 0.4, travel: 0.4, speed: -0.001 }, 0],
  ['a slow finger has to go far', { offset: 0.2, travel: 0.2, speed: 0.0001 }, 0],
  ['a slow finger that went far', { offset: -0.45, travel: -0.45, speed: 0 }, -1],
  ['a flick catches a card that is still arriving', { offset: -0.1, travel: 0.1, speed: 0.001 }, 1],
  ['never more than one card', { offset: 0.9, travel: 0.9, speed: 0.01 }, 1],
])('%s', (_name, release, step) => {
  expect(stepOf(release)).toBe(step)
})

it('goes on as fast as the finger was, and never beyond its end', () => {
  const glide = createGlide({ from: 0.3, to: 1, speed: 0.004, durationMs: 500 })
  const positions = Array.from({ length: 51 }, (_, step) => glide(step * 10))
  // The first millisecond covers about 0.004 cards, the speed that was handed over.
  expect(glide(1) - glide(0)).toBeCloseTo(0.004, 3)
  // Equal to its sorted copy means that the way never turns back.
  expect(positions).toEqual([...positions].sort((one, other) => one - other))
  expect(positions.at(-1)).toBe(1)
  // A jump at the end would be seen from half a pixel on.
  expect(1 - (positions.at(-2) ?? 0)).toBeLessThan(0.5 / 844)
})

it('gives way softly beyond the ends', () => {
  expect(softenEnds(1.5, 3)).toBe(1.5)
  // 0.4 beyond the end, halved to 0.2, gives 1 - 1 / 1.2, about 0.167.
  expect(softenEnds(-0.4, 3)).toBeCloseTo(-0.167, 2)
  expect(softenEnds(4, 3)).toBeLessThan(3.4)
})

it('counts the cards on both sides of the end where the list goes round', () => {
  const near = (isCircular: boolean) =>
    [0, 1, 2, 3, 4, 5, 6].filter((index) => isWithinReach(index, 0, 7, isCircular, 2))
  // In the circle of 7, card 5 is 7 - 5 = 2 steps away from card 0.
  expect([near(false), near(true)]).toEqual([
    [0, 1, 2],
    [0, 1, 2, 5, 6],
  ])
})
