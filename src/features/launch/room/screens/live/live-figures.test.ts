/*
 * Checks the level and colour that a number of moved people leads to, and the clock at its edges.
 */
import { expect, it } from 'vitest'
import { movedLevel } from '../../../launch-targets'
import { movedTone, screeningClock } from './live-figures'

it.each([
  [0, 0, 'green'],
  [1, 1, 'green'],
  [43, 1, 'green'],
  [44, 2, 'green'],
  [129, 3, 'green'],
  [130, 4, 'yellow'],
  [430, 10, 'red'],
  [10_000, 10, 'red'],
])('%i people who are moved make level %i, which is %s', (count, level, tone) => {
  // 43 is still level 1 and 44 is level 2; yellow starts at level 4, with 130 people.
  expect([movedLevel(count), movedTone(movedLevel(count))]).toEqual([level, tone])
})

it.each([
  [59.9, '00:59'],
  [3599, '59:59'],
  [3600, '1:00:00'],
  [3725, '1:02:05'],
])('%f seconds read %s', (seconds, text) => {
  expect(screeningClock(seconds)).toBe(text)
})
