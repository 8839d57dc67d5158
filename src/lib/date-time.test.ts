/*
 * Covers which texts name a moment without regard to the phone's zone, and how a premiere's start
 * is shown on phones in different zones.
 */
import { expect, it } from 'vitest'
import { poseZone } from '../../tests/support/phone-zone'
import { isZonedInstant, showPremiereTime } from './date-time'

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

// 12:00 UTC is 20:00 in Beijing on every phone; only a phone at another offset gets the zone named
// beside it.
it.each([
  [8, '2026-12-01T12:00:00Z', '2026-12-01 20:00'],
  [-8, '2026-12-01T12:00:00Z', '2026-12-01 20:00（北京时间）'],
  [0, '2026-12-01T12:00:00Z', '2026-12-01 20:00（北京时间）'],
  [-8, 'unknown', '—'],
])('says whose time a premiere begins at on a phone at %i hours, for %s', (zone, instant, text) => {
  poseZone(zone)
  expect(showPremiereTime(instant)).toBe(text)
})
