/*
 * These tests set text in a box with no spacing and compare whole lines, so they pin both where
 * lines break and how text that doesn't fit is cut.
 */
import { expect, it } from 'vitest'
import { breakText } from './break-text'

/**
 * Printable ASCII takes half an em and everything else a full one, so "Moonlight" needs 4.5 ems
 * and must split at a width of 4.
 */
const ems = (character: string): number => (/^[\x20-\x7E]$/.test(character) ? 0.5 : 1)
const setIn = (width: number, text: string, maxLines = 9) => breakText(text, { width, maxLines, spacing: 0 }, ems)

it.each([
  [6, '雨停了', ['雨停了']],
  // Greedy lines would leave a single word behind.
  [8, '一起见证故事正式亮相', ['一起见证故事', '正式亮相']],
  [12, '诚邀您出席《雨夜》，我们见', ['诚邀您出席', '《雨夜》，我们见']],
  // Two marks after each other go down together with what they close.
  [5, '去看《雨夜》，', ['去看', '《雨夜》，']],
  [6, 'Moonlight Harbour', ['Moonlight', 'Harbour']],
  [4, 'Moonlight', ['Moonl', 'ight']],
  [3, '第一行\n\n三', ['第一行', '', '三']],
  [2, '👨‍👩‍👧‍👦👨‍👩‍👧‍👦👨‍👩‍👧‍👦', ['👨‍👩‍👧‍👦👨‍👩‍👧‍👦', '👨‍👩‍👧‍👦']],
])('sets in %i ems: %s', (width, text, lines) => {
  expect(setIn(width, text)).toEqual(lines)
})

// Two lines of 4 ems hold eight characters, "…" included. In the second case the cut also moves
// back past "《" and "，", leaving six characters before it.
it.each([
  ['一二三四五六七八九', ['一二三四', '五六七…']],
  ['一二三四五六，《八九十》', ['一二三四', '五六…']],
  ['一二三四五六七八', ['一二三四', '五六七八']],
])('cuts what has no room: %s', (text, lines) => {
  expect(setIn(4, text, 2)).toEqual(lines)
})

it('never begins a line with a closing mark or ends one with an opening one', () => {
  const words = ['《雨夜》，', '“你好”。', '（真的）！', '信', '便利店', '我们', '《“家”》；', '等你…']
  // The texts are computed from the seed, so a failure repeats on the next run.
  const texts = Array.from({ length: 100 }, (_, seed) =>
    Array.from(
      { length: 12 },
      (_word, place) => words[(seed * 7 + place * (seed % 11) + place * place) % words.length],
    ),
  )
  const lines = texts.flatMap((text) => setIn(7, text.join('')))
  expect(lines.filter((line) => /^[》，”。）！；…]|[《“（]$/.test(line))).toEqual([])
})
