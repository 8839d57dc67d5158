/*
 * Checks the subtitle that belongs to a moment of a speech, and its clock.
 */
import { expect, it } from 'vitest'
import { partOf, pickSubtitleSentence, speechClock } from './speech-texts'

it.each([
  ['第一句。 第二句！第三句', 0, '第一句。'],
  ['第一句。 第二句！第三句', 50, '第二句！'],
  ['第一句。 第二句！第三句', 100, '第三句'],
  ['没有句号的话', 80, '没有句号的话'],
  [' ', 50, ''],
])('of "%s" at %i % "%s" is heard', (text, percent, sentence) => {
  // Three sentences at 50 %: 0.5 × 3 is 1.5, rounded down to index 1, the second.
  expect(pickSubtitleSentence(text, partOf(percent))).toBe(sentence)
})

it('tells how long a speech still takes', () => {
  expect([speechClock(7.9, 42), speechClock(61, 125.6), speechClock(7, 0)]).toEqual(['00:07/00:42', '01:01/02:05', '—'])
})
