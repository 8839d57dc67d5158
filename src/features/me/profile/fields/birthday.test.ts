/*
 * Tests the birthday wheels as plain functions on texts, with a fixed last day of 2024-02-15. They
 * cover clamping after a turn, the day shown at first, bounds that are the wrong way round, and
 * the label.
 */
import { expect, it } from 'vitest'
import { birthdayBounds, birthdayColumns, birthdayLabel, openingBirthday, turnBirthday } from './birthday'

const bounds = birthdayBounds('', '2024-02-15')
/**
 * The first and last option of the year, month and day wheels, in that order.
 */
const offered = (text: string, within = bounds) =>
  birthdayColumns(text, within).map(({ options }) => [options[0], options.at(-1)])

it('keeps to days that there are when a wheel is turned', () => {
  const inShortYear = turnBirthday('2000-02-29', 'year', 2023, bounds)
  expect(inShortYear).toBe('2023-02-28')
  // The 29 is not remembered: the day is 28 by now, and 2024 cuts it to 15 because February 2024
  // is the last month on offer.
  expect(turnBirthday(inShortYear, 'year', 2024, bounds)).toBe('2024-02-15')
  expect(offered('2024-02-15')).toEqual([
    [1900, 2024],
    [1, 2],
    [1, 15],
  ])
  expect(offered('2000-02-01').at(-1)).toEqual([1, 29])
})

it.each([
  ['nothing', '', '1990-01-01'],
  ['a text of another form', '1995/03/04', '1990-01-01'],
  ['a day to come', '2030-07-01', '2024-02-15'],
  ['a day too long ago', '1850-07-01', '1900-07-01'],
])('begins with a day that can be chosen, given %s', (_what, text, day) => {
  expect(openingBirthday(text, bounds)).toBe(day)
})

// The last year, 1899, lies before 1900, so the first day serves as both ends.
it('offers one day when the last year lies before the first', () => {
  const none = birthdayBounds('1900-01-01', '1899-12-31')
  expect(offered('2000-01-01', none)).toEqual([
    [1900, 1900],
    [1, 1],
    [1, 1],
  ])
})

it('writes a birthday as people do', () => {
  expect([birthdayLabel('1990-01-01'), birthdayLabel('1995/03/04')]).toEqual(['1990年1月1日', '1995/03/04'])
})
