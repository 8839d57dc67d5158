/*
 * Holds the hand-written UTF-8 and base64 code against Node's `Buffer` and fixed bytes, mostly
 * where the platform's own encoders would differ or refuse.
 */
import { expect, it } from 'vitest'
import { hashAccountKey } from './account-key'
import { decodeBase64UrlUtf8, encodeBase64, encodeUtf8 } from './encoding'
import { sha256Hex } from './sha256'

const toBase64Url = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url')

it('writes and reads text of every width', () => {
  const text = 'aé中🚃'
  expect([...encodeUtf8(text)]).toEqual([...Buffer.from(text)])
  expect(decodeBase64UrlUtf8(toBase64Url(encodeUtf8(text)))).toBe(text)
})

// The slice leaves the lone surrogate U+D83D, written as a three-byte character: 0xd000 goes into
// the lead 0xed, the rest into 0xa0 and 0xbd.
it('gives half an emoji three bytes of its own and reads them back', () => {
  const half = '🚃'.slice(0, 1)
  expect([...encodeUtf8(half)]).toEqual([0xed, 0xa0, 0xbd])
  expect(decodeBase64UrlUtf8(toBase64Url(encodeUtf8(half)))).toBe(half)
})

// The first four fail the alphabet check before anything is decoded; the others are valid
// base64url whose bytes aren't UTF-8. The last one would be 0x110000, one past the highest code
// point.
it.each([
  ['padding', 'YQ=='],
  ['the other alphabet', 'a+b/'],
  ['a blank', 'YQ YQ'],
  ['a line break at the end', 'YWFh\n'],
  ['a character cut off', toBase64Url(Uint8Array.of(0xe4, 0xb8))],
  ['a follower without its lead', toBase64Url(Uint8Array.of(0x61, 0x80))],
  ['a lead without its follower', toBase64Url(Uint8Array.of(0xc3, 0x61))],
  ['a lead that doesn’t exist', toBase64Url(Uint8Array.of(0xff, 0x80, 0x80, 0x80))],
  ['a character beyond the last', toBase64Url(Uint8Array.of(0xf4, 0x90, 0x80, 0x80))],
])('reads nothing from a text with %s', (_, text) => {
  expect(decodeBase64UrlUtf8(text)).toBeNull()
})

// "YWE" holds 18 bits, two bytes and 2 bits over. In "YWFhY" the fifth character is cut off before
// `atob` sees it.
it('drops bits that are left over at the end', () => {
  expect(decodeBase64UrlUtf8('YWE')).toBe('aa')
  expect(decodeBase64UrlUtf8('YWFhY')).toBe('aaa')
  expect(decodeBase64UrlUtf8('')).toBe('')
})

// 100,000 bytes need four slices of at most 0x8000, so a mistake where slices meet would show.
it('writes base64 of a whole picture', () => {
  const bytes = Uint8Array.from({ length: 100_000 }, (_, index) => (index * 7) % 256)
  expect(encodeBase64(bytes)).toBe(Buffer.from(bytes).toString('base64'))
})

it('derives the same key from an account however its id is padded', () => {
  expect(sha256Hex(encodeUtf8('abc'))).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
  expect(hashAccountKey(' abc ')).toBe('ba7816bf8f01cfea')
  expect(() => hashAccountKey('  ')).toThrow('accountId must not be empty')
})
