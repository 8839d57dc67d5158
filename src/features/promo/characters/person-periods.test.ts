/*
 * Checks how an age is read from a label, which period serves a wanted age, and how a character is
 * titled with it.
 */
import { expect, it } from 'vitest'
import { digestJson } from '../workbench/run-states'
import { ageStageOf, findPeriodByLabel, personPeriodTitle, previewPeriodId } from './person-periods'
import { period } from './test-persons'

it.each([
  ['青年时期', '青年'],
  ['少年期', '少年'],
  ['主角·老年', '老年'],
  ['林晚（中年）', '中年'],
  ['少年宫', undefined],
  ['青年人', undefined],
  ['二十岁', undefined],
])('reads the age in "%s"', (label, stage) => {
  expect(ageStageOf(label)).toBe(stage)
})

it('serves an age by the period that is called so, and else by one of the same age', () => {
  const periods = [period('少年'), period('青年时期'), period('青年')]
  expect(findPeriodByLabel(periods, '青年')?.label).toBe('青年')
  // Without the exact match, only the shared age can find a period.
  const like = findPeriodByLabel(periods.slice(0, 2), '青年')
  expect(like?.label).toBe('青年时期')
  // A period that merely stands in gets an id made from the wanted label; an exact match keeps its
  // own.
  expect(previewPeriodId('青年', like)).toBe(digestJson(['person-period', '青年']))
  expect(previewPeriodId('青年', periods[2])).toBe(periods[2]?.period_id)
  expect(findPeriodByLabel(periods, '二十岁')).toBeUndefined()
})

it('names a character with their age', () => {
  expect(personPeriodTitle(' 主角 ', '青年时期')).toBe('主角（青年）')
  expect(personPeriodTitle('主角', '二十岁')).toBe('主角（阶段未明确）')
})
