/*
 * Checks that blank, absent and UUID names fall back to 作者, and how word and chapter counts join
 * the label.
 */
import { expect, it } from 'vitest'
import { authorDisplayName, formatWorkStats } from './novel-display'

it.each([
  [' 林晚 ', '林晚'],
  ['  ', '作者'],
  [undefined, '作者'],
  ['3F2504E0-4F89-41D3-9A0C-0305E82C3301', '作者'],
])('shows the author %o as %s', (name, shown) => {
  expect(authorDisplayName(name)).toBe(shown)
})

// 12,345 / 10,000 is 1.2345, shown as 1.2, while 9999 is still printed in full.
it.each([
  [12_345, 8, '林晚 · 1.2 万字 · 8 章'],
  [9999, 0, '林晚 · 9999 字'],
  [NaN, undefined, '林晚'],
])('counts %o words and %o chapters', (words, chapters, line) => {
  expect(formatWorkStats('林晚', words, chapters)).toBe(line)
})
