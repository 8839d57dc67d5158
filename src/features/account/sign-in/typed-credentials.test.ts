/*
 * Pairs typed or pasted text with what the two readers make of it; foreign numbers and short input
 * come back unchanged.
 */
import { expect, it } from 'vitest'
import { readTypedCode, readTypedPhone } from './typed-credentials'

it.each([
  ['+86 139 0000 1234', '13900001234'],
  ['0086-139-0000-1234', '13900001234'],
  ['86 13900001234', '13900001234'],
  ['139 0000 1234', '13900001234'],
  ['139000012345', '13900001234'],
  ['139 00', '139 00'],
  ['\u202A(+86) 139 0000 1234\u202C', '13900001234'],
  ['+1 347 555 0132', '+1 347 555 0132'],
  ['\u202A+1 (347) 555-0132\u202C', '\u202A+1 (347) 555-0132\u202C'],
  ['0013475550132', '0013475550132'],
])('understands the phone number "%s"', (text, phone) => expect(readTypedPhone(text)).toBe(phone))

// 4829131 holds no run of exactly six digits, so its first six are taken. The lone 5 in the
// message is passed over.
it.each([
  ['【Tavlo】验证码 482913，5 分钟内有效，请勿告诉他人。', '482913'],
  ['482 913', '482913'],
  ['4829131', '482913'],
  ['4829', '4829'],
])('finds the code in "%s"', (text, code) => expect(readTypedCode(text)).toBe(code))
