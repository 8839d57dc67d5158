/*
 * Checks the day labels at half past midnight, when 23:59 is only 31 minutes ago but already
 * yesterday.
 */
import { expect, it } from 'vitest'
import { formatReviewDate } from './review-rows'

const now = new Date(2026, 2, 1, 0, 30)

it.each([
  [new Date(2026, 2, 1, 0, 5), '今天 00:05'],
  [new Date(2026, 1, 28, 23, 59), '昨天 23:59'],
  [new Date(2026, 1, 27, 12), '2月27日'],
  [new Date(2025, 2, 1, 0, 5), '3月1日'],
])('calls %s "%s"', (date, label) => {
  expect(formatReviewDate(date.toISOString(), now)).toBe(label)
})
