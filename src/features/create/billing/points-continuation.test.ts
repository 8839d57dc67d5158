import { beforeEach, expect, it } from 'vitest'
import { storage } from '@/platform/storage'
import {
  clearContinuationReturn,
  findPointsContinuation,
  readContinuationReturn,
  readPointsContinuation,
  removePointsContinuation,
  savePointsContinuation,
  setContinuationReturn,
  type PointsContinuationRecord,
} from './points-continuation'

const turn: PointsContinuationRecord = { ownerId: 'lin', kind: 'turn', chatId: 'c1', requestId: 'r1' }
const resume = (taskId: string): PointsContinuationRecord => ({
  ownerId: 'lin',
  kind: 'background-resume',
  chatId: 'c1',
  taskId,
  requestId: `r-${taskId}`,
})

beforeEach(() => window.localStorage.clear())

it('keeps every waiting step apart, each for its owner', () => {
  const [first, second] = [resume('t1'), resume('t2')].map((record) => savePointsContinuation(storage, record))
  savePointsContinuation(storage, turn)
  expect(first).not.toBe(second)
  expect(readPointsContinuation(storage, 'lin', second ?? '')).toEqual(resume('t2'))
  expect(readPointsContinuation(storage, 'chen', second ?? '')).toBeNull()
  expect(findPointsContinuation(storage, 'chen')).toBeNull()
  expect(findPointsContinuation(storage, 'lin', { taskId: 't2' })).toEqual(resume('t2'))
  expect(findPointsContinuation(storage, 'lin', { chatId: 'c1', excludeKind: 'background-resume' })).toEqual(turn)
  removePointsContinuation(storage, 'lin', resume('t1'))
  expect(findPointsContinuation(storage, 'lin', { taskId: 't1' })).toBeNull()
  expect(findPointsContinuation(storage, 'lin', { kind: 'background-resume' })).toEqual(resume('t2'))
})

it.each([
  { ...turn, requestId: undefined },
  { ...turn, chatId: 'c'.repeat(513) },
  { ...turn, kind: 'voice' },
  { ...turn, ownerId: '' },
  // A yes of which nobody knows how old it is.
  { ...turn, kind: 'background-start' },
  { ...turn, kind: 'writing', contractKey: 'k1' },
])('passes over what can never go on: %j', (record) => {
  const key = 'lumo.creation-points-continuation.v1'
  storage.set(key, record)
  storage.set('lumo.other', turn)
  removePointsContinuation(storage, 'lin')
  expect(findPointsContinuation(storage, 'lin')).toBeNull()
  expect(readPointsContinuation(storage, 'lin', 'lumo.other')).toBeNull()
  expect(storage.get(key)).toBeDefined()
})

it('finds what a phone has kept that can not list its keys', () => {
  const { get, set, remove } = storage
  const key = savePointsContinuation({ get, set, remove }, turn)
  expect(findPointsContinuation({ get, set, remove }, 'lin')).toEqual(turn)
  expect(findPointsContinuation(storage, 'lin')).toEqual(turn)
  expect(readPointsContinuation(storage, 'lin', key)).toEqual(turn)
})

it('comes back to the step that was paid for, and forgets only that one', () => {
  setContinuationReturn('lin', 'k2')
  clearContinuationReturn('lin', 'k1')
  expect(readContinuationReturn('lin')).toBe('k2')
  expect(readContinuationReturn('')).toBe('')
  clearContinuationReturn('lin', 'k2')
  expect(readContinuationReturn('lin')).toBe('')
})
