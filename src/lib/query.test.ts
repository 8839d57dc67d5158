/*
 * Checks writing and reading of queries, among them values that are left out, repeated names and
 * text that can't be decoded.
 */
import { expect, it } from 'vitest'
import { decodeQueryComponent, encodeQuery, parseQuery, withQuery } from './query'

// The `slice` cuts the emoji in half; the half left over is written as U+FFFD, %EF%BF%BD.
it.each([
  [{ a: 0, b: false, c: '', d: null, e: true, f: undefined }, 'a=0&e=true'],
  [{ q: 'rain & night', 中: 'a+b' }, 'q=rain%20%26%20night&%E4%B8%AD=a%2Bb'],
  [{ q: '夜车🚃'.slice(0, 3) }, 'q=%E5%A4%9C%E8%BD%A6%EF%BF%BD'],
  [{}, ''],
])('%j is written as "%s"', (record, query) => {
  expect(encodeQuery(record)).toBe(query)
  expect(withQuery('/pages/x', record)).toBe(query ? `/pages/x?${query}` : '/pages/x')
})

it.each([
  ['?a=1&a=2&&b', { a: '2', b: '' }],
  ['=x', {}],
  ['k=a+b%21&url=x=y', { k: 'a b!', url: 'x=y' }],
  ['bad=a+%ZZ', { bad: 'a+%ZZ' }],
  ['?', {}],
  [undefined, {}],
])('"%s" is read as %j', (query, record) => {
  expect(parseQuery(query)).toEqual(record)
})

it('keeps what can’t be decoded as it came', () => {
  expect(decodeQueryComponent('%E4%B8%AD')).toBe('中')
  // The character lacks its last byte, so decoding throws and the whole text comes back, with its
  // "+" still there.
  expect(decodeQueryComponent('a+%E4%B8')).toBe('a+%E4%B8')
})
