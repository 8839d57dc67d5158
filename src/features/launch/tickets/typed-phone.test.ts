/*
 * Pins down that mainland numbers come out with +86 whatever prefix, brackets or invisible marks
 * they carry, while others just keep their digits and plus.
 */
import { expect, it } from 'vitest'
import { typedPhoneE164 } from './typed-phone'

it.each([
  ['139 0000-1234', '+8613900001234'],
  ['\u202A+86 (139) 0000 1234\u202C', '+8613900001234'],
  ['0086 139 0000 1234', '+8613900001234'],
  ['86 13900001234', '+8613900001234'],
  ['+1 (347) 555-0132', '+13475550132'],
  ['139 0000 12345', '139000012345'],
])('sends the code for "%s" to %s', (typed, phone) => expect(typedPhoneE164(typed)).toBe(phone))
