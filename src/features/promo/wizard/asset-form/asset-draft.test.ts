/*
 * Runs pairs of year and era through the form's check and expects an empty message for just those
 * that fit.
 */
import { expect, it } from 'vitest'
import { checkPromoYearOrEra } from './asset-draft'

it.each([
  ['', '', true],
  ['1998', '', true],
  [' 7 ', '', true],
  ['01', '', false],
  ['10000', '', false],
  ['一九九八', '', false],
  ['', '民国', true],
  ['1998', '民国', false],
  ['', '清末', false],
])('takes "%s" with the era "%s": %s', (year, era, isFitting) => {
  expect(checkPromoYearOrEra(year, era) === '').toBe(isFitting)
})
