/*
 * Checks how a failed response becomes an error: which code wins, and which parts of the body
 * survive.
 */
import { expect, it } from 'vitest'
import { mapFailedResponse } from './map-failed-response'

const headers = new Headers()

// A server code from the table beats the status, so 400 with "phone_taken" gives "conflict". An
// unknown one leaves the choice to the status: 422 has no entry of its own and falls to the rule
// for 4xx, while 503 and 0 lie outside that range.
it.each([
  [401, undefined, 'unauthorized'],
  [403, undefined, 'forbidden'],
  [404, undefined, 'not_found'],
  [409, undefined, 'conflict'],
  [429, undefined, 'rate_limited'],
  [422, 'never_heard_of', 'validation_error'],
  [503, undefined, 'unknown_error'],
  [0, undefined, 'unknown_error'],
  [400, 'phone_taken', 'conflict'],
  [409, 'creation_story_card_started_writing', 'unknown_error'],
  // A name that every object has must not be taken for a known code.
  [404, 'constructor', 'not_found'],
])('maps status %s with code %s to "%s"', (status, serverCode, code) => {
  const error = mapFailedResponse({ status, headers, body: { error: { code: serverCode } } }, 'id')
  expect(error).toMatchObject({ code, status, serverCode, requestId: 'id' })
  expect(error.message).toBe(`Request failed with status ${status}`)
})

it('keeps what the server says about the failure', () => {
  const fieldErrors = [{ field: 'title', message: '太长', limit: 20 }]
  // The empty message is still a string, so it is kept and no default text takes its place.
  const body = { error: { code: 'conflict', message: '', fieldErrors, details: { orderId: 'A1', secret: 1 } } }
  expect(mapFailedResponse({ status: 409, headers, body }, 'id')).toMatchObject({
    message: '',
    fieldErrors,
    details: { orderId: 'A1' },
  })
})

it.each([
  [409, '  '],
  [400, 'A1'],
])('names no order for status %s and "%s"', (status, orderId) => {
  // Blanks alone are no id, and "A1" counts for nothing because only a 409 can name an order.
  const body = { error: { details: { orderId } } }
  expect(mapFailedResponse({ status, headers, body }, 'id').details).toBeUndefined()
})
