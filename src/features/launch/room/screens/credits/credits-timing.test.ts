/*
 * Checks the credits' timing row by row, with odd lengths and offsets among them.
 */
import { expect, it } from 'vitest'
import { creditsRollTiming } from './credits-timing'

it.each([
  [28, 10, false, 28, -10, 18_000],
  [41, 0, true, 40, 1, 41_000],
  [0.05, 0, true, 0.05, 0, 50],
  [28, -5, false, 28, 0, 28_000],
  [28, 100, false, 28, -28, 0],
  [Number.NaN, Number.NaN, false, 16, 0, 16_000],
])(
  'credits of %f s that began %f s ago (to be read: %s)',
  (durationSeconds, offsetSeconds, isEditorial, ...expected) => {
    const { rollSeconds, delaySeconds, remainingMs } = creditsRollTiming({
      durationSeconds,
      offsetSeconds,
      isEditorial,
    })
    // 41 seconds to be read: one second of stillness leaves 40 for the roll, and all 41,000 ms
    // remain.
    expect([rollSeconds, delaySeconds, remainingMs]).toEqual(expected)
  },
)
