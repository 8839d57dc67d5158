/*
 * Checks the short texts that the interface shows for a person, a cover and a time. Each table row
 * gives an input and the exact result; the helpers take plain values, so no app is started. The
 * avatar rows also show that a joined emoji stays one initial.
 */
import { expect, it } from 'vitest'
import { avatarFallback, DEFAULT_AVATAR_PATH } from './avatar-fallback'
import { aiCoverNotice } from './cover-credit'
import { formatDateTimeSlash, formatPremiereTime } from './date-time'

it.each([
  [' /a.png ', '小雨', { src: '/a.png', initial: '' }],
  [' ', '用户1234', { src: DEFAULT_AVATAR_PATH, initial: '' }],
  [null, '故事旅人_0001', { src: DEFAULT_AVATAR_PATH, initial: '' }],
  [undefined, '用户12345', { src: '', initial: '用' }],
  ['', ' 👩‍👩‍👧 家', { src: '', initial: '👩‍👩‍👧' }],
  ['', ' ', { src: DEFAULT_AVATAR_PATH, initial: '' }],
])('the picture "%s" and the name "%s" are shown as %j', (src, name, expected) => {
  expect(avatarFallback(src, name)).toEqual(expected)
})

it('says that a cover is made by AI once it is revealed', () => {
  expect(aiCoverNotice({ coverSource: 'ai', revealed: true })).toBe('本封面由AI创作生成。')
  expect(aiCoverNotice({ coverSource: 'ai', revealed: false })).toBe('')
  expect(aiCoverNotice({ coverSource: 'AI', revealed: true })).toBe('')
})

it('writes a local time, or that there is none', () => {
  // Months count from 0 in this constructor, so 2 is March; hours, minutes and seconds are padded,
  // the date isn't.
  expect(formatDateTimeSlash(new Date(2024, 2, 5, 8, 4, 9))).toBe('2024/3/5 08:04:09')
  expect(formatDateTimeSlash('yesterday')).toBe('时间未记录')
})

// Shown clocks are eight hours ahead of UTC: 20:00:59 at +01:00 is 19:00:59Z, hence 03:00 on the
// next day. The null rows lack a real date, an offset, a clean start or a text.
it.each([
  ['2026-03-05T12:30Z', '2026-03-05 20:30'],
  ['2026-12-31T20:00:59.123456789+01:00', '2027-01-01 03:00'],
  ['2026-02-29T12:00:00Z', null],
  ['2026-03-05T12:30:00', null],
  [' 2026-03-05T12:30:00Z', null],
  [1_772_000_000_000, null],
])('the clocks of a premiere show %s as %s', (instant, shown) => {
  expect(formatPremiereTime(instant)).toBe(shown)
})
