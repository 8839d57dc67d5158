/*
 * Checks which lines the form adds to a person's description, and that an empty form adds none.
 */
import { expect, it } from 'vitest'
import { composePersonDescription } from './person-description'

/**
 * The blank description is trimmed to nothing, so no line for it is expected below.
 */
const form = { description: ' ', city: '重庆', year: '', era: '九十年代' }

it('adds what the form tells, and an era only without a year', () => {
  const shared = '所在城市：重庆\n年代：九十年代'
  expect(composePersonDescription(' 短发 ', form)).toEqual({
    description: `短发\n${shared}`,
    shared_requirements: shared,
  })
  expect(composePersonDescription('', { ...form, year: '1996' }).shared_requirements).toBe('所在城市：重庆\n年份：1996')
  const nothing = { description: '', city: '', year: '', era: '' }
  expect(composePersonDescription('短发', nothing)).toEqual({ description: '短发', shared_requirements: '' })
})
