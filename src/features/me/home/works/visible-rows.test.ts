/*
 * Checks which rows are in sight, both for rows of one height and for measured ones.
 */
import { expect, it } from 'vitest'
import { measuredRows, rowsInWindow } from './visible-rows'

const place = { scale: 1, windowHeight: 956, surfaceTop: undefined }

it.each([
  ['novels', 0, [0, 2]],
  ['novels', 1000, [0, 7]],
  ['novels', 2000, [6, 13]],
  ['dramas', 1000, [0, 6]],
] as const)('finds the cards of %s in sight at %i', (tab, scrollTop, [start, end]) => {
  expect(rowsInWindow({ ...place, tab, scrollTop })).toEqual({ start, end })
})

it('counts from the surface once that is measured, on a narrow phone too', () => {
  const phone = { tab: 'novels', scale: 0.5, windowHeight: 400, surfaceTop: 200 } as const
  // The list begins at 200 + 148 = 348 and a row is 95 high. Three rows are scrolled past, less
  // the spare one gives 2, and 685 / 95 rounds up to 8.
  expect(rowsInWindow({ ...phone, scrollTop: 348 + 95 * 3 })).toEqual({ start: 2, end: 8 })
})

const heights = [100, 300, 100, 100]
const rows = heights.map((height, place) => ({
  height,
  top: heights.slice(0, place).reduce((sum, one) => sum + one + 10, 0),
}))

// The tops are 0, 110, 420 and 530, and the list is 630 high. Far below, the window is held at
// 330.
it.each([
  ['above the list', 0, [0, 0]],
  ['at its beginning', 500, [0, 2]],
  ['past the first card', 611, [1, 2]],
  ['at a tall card and the next', 760, [1, 4]],
  ['far below', 9000, [1, 4]],
] as const)('finds cards of different heights %s', (_where, scrollTop, [start, end]) => {
  expect(measuredRows({ contentTop: 500, rows }, scrollTop, 300)).toEqual({ start, end })
})
