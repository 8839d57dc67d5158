/*
 * Checks how missing points are read from plain replies and from refused requests, and when a
 * refusal counts as one for lack of points.
 */
import { expect, it } from 'vitest'
import { mapFailedResponse } from '@/api/map-failed-response'
import { decodePointsShortfall, isPointsInsufficientError } from './points-shortfall'

const missing = { requiredPoints: 30, availablePoints: 12, comparison: 'gte', mode: 'background' }

// An entry for 'points' is used in place of the outer object, and a list without one gives null
// even if the outer fields are complete. An odd mode falls back to 'turn' and an unreadable
// balance to null, but a bad comparison or a negative requirement spoils the whole.
it.each<[source: unknown, shortfall: object | null]>([
  [missing, missing],
  [{ fieldErrors: [{ field: 'text' }, { field: 'points', ...missing }] }, missing],
  [{ ...missing, fieldErrors: [{ field: 'text' }] }, null],
  [
    { ...missing, mode: 'odd', availablePoints: 'few', startIntentId: ' ' },
    { ...missing, mode: 'turn', availablePoints: null },
  ],
  [{ ...missing, comparison: 'lt' }, null],
  [{ ...missing, requiredPoints: -1 }, null],
  [null, null],
])('reads from %j how many points are missing', (source, shortfall) => {
  expect(decodePointsShortfall(source)).toEqual(shortfall)
})

it('finds them in what the server refuses, and guesses no mode when the mode decides', () => {
  const body = { error: { code: 'creation_points_required', fieldErrors: [{ field: 'points', ...missing }] } }
  const refusal = mapFailedResponse({ status: 422, headers: new Headers(), body }, 'r1')
  expect(isPointsInsufficientError(refusal)).toBe(true)
  // The code alone is not enough; the status must be 422.
  expect(isPointsInsufficientError({ status: 409, serverCode: 'insufficient_available' })).toBe(false)
  expect(decodePointsShortfall(refusal, { requireExplicitMode: true })).toEqual(missing)
  expect(decodePointsShortfall({ ...missing, mode: undefined }, { requireExplicitMode: true })).toBeNull()
})
