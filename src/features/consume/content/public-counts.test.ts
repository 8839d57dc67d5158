/*
 * Checks compact counts around the steps where the unit changes, and date labels around the turn
 * of the year.
 */
import { expect, it } from 'vitest'
import { formatCompactCount, formatReleaseDateLabel } from './public-counts'

it.each([
  [9999, '9999'],
  [10_000, '1万'],
  [15_000, '1.5万'],
  [123_456_789, '1.2亿'],
])('writes %i as %s', (count, text) => {
  expect(formatCompactCount(count)).toBe(text)
})

// The first two instants are a minute apart but fall in different years, since days are counted at
// UTC+8, where 16:00Z is midnight. A date without a time gets no label.
it.each([
  ['2026-12-31T15:59:00Z', '12-31'],
  ['2026-12-31T16:00:00Z', '2027-01-01'],
  ['2026-12-31', ''],
])('dates %s, seen in 2026, as "%s"', (instant, label) => {
  expect(formatReleaseDateLabel(instant, '2026-03-05T08:00:00Z')).toBe(label)
})
