import { expect, it } from 'vitest'
import { isZonedInstant } from './date-time'

it.each([
  ['2026-12-01T08:00:00Z', true],
  ['2026-12-01t08:00+08:00', true],
  ['2026-12-01T08:00:00', false],
  ['2026-12-01', false],
  ['2026-13-01T08:00:00Z', false],
  [1_764_576_000_000, false],
])('takes %s for a moment that means the same everywhere: %s', (value, expected) => {
  expect(isZonedInstant(value)).toBe(expected)
})
