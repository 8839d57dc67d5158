/*
 * Pins the limit of 160 characters and the refusal of outer blanks, percent escapes, empty text
 * and numbers.
 */
import { expect, it } from 'vitest'
import { safeIdOrNull } from './safe-id'

it.each([
  ['premiere-1', 'premiere-1'],
  ['p'.repeat(160), 'p'.repeat(160)],
  ['p'.repeat(161), null],
  [' premiere-1', null],
  ['premiere%31', null],
  ['100%', null],
  ['', null],
  [7, null],
])('takes the id %o as %o', (value, id) => {
  expect(safeIdOrNull(value)).toBe(id)
})
