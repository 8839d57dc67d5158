/*
 * Checks that a title gets marks only when it brings none along.
 */
import { expect, it } from 'vitest'
import { titleInMarks } from './work-title'

it.each([
  ['雨夜', '《雨夜》'],
  ['《雨夜》第一讲', '《雨夜》第一讲'],
  ['《雨》和《夜》', '《雨》和《夜》'],
])('names %s as %s', (title, name) => {
  expect(titleInMarks(title)).toBe(name)
})
