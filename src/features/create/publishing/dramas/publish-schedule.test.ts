/*
 * Checks the offered times around the turn of the evening and of the year, and how a slot is
 * named.
 */
import { expect, it } from 'vitest'
import { buildPublishScheduleOptions, formatScheduleSlotLabel } from './publish-schedule'

// One millisecond before 20:00 the slot is still today's; at 20:00 sharp it has passed, and the
// next one falls in the new year.
it.each([
  [new Date(2026, 11, 31, 19, 59, 59, 999), '今天 20:00', new Date(2026, 11, 31, 20)],
  [new Date(2026, 11, 31, 20), '明天 20:00', new Date(2027, 0, 1, 20)],
])('offers the next evening at %s as %s', (now, label, evening) => {
  const [atOnce, soon, later] = buildPublishScheduleOptions(now.getTime())
  expect(atOnce?.publishAt).toBeNull()
  expect(Date.parse(soon?.publishAt ?? '') - now.getTime()).toBe(3_600_000)
  expect(later).toEqual({ id: 'evening-20', label, publishAt: evening.toISOString() })
})

it('names a day that is further away by its date', () => {
  expect(formatScheduleSlotLabel(new Date(2027, 0, 2, 8, 5), new Date(2026, 11, 31))).toBe('1月2日 08:05')
})
