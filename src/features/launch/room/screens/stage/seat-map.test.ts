/*
 * Checks which seat a ticket's label and code lead to.
 */
import { expect, it } from 'vitest'
import { resolveSelfSeat } from './seat-map'

it.each([
  ['亲友团票席', 'B-08', { zone: 'family', number: 8 }],
  ['预约观礼席', 'c07', { zone: 'audience', number: 47 }],
  ['嘉宾席', 'K20', { zone: 'guest', number: 8 }],
  ['观众与亲友', 'A-1', { zone: 'family', number: 1 }],
  ['', 'G-13', { zone: 'guest', number: 1 }],
  ['嘉宾席', 'A-0', null],
  ['嘉宾席', 'B00', null],
  ['嘉宾席', 'B21', null],
  ['嘉宾席', 'I05', null],
  ['席位待确认', 'B-08', null],
])('a ticket for "%s", "%s", has the seat %j', (label, code, seat) => {
  // K20 is 9 × 20 + 20 = 200, and in a zone of twelve seats (199 % 12) + 1 = 8.
  expect(resolveSelfSeat(label, code)).toEqual(seat)
})
