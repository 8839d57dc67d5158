/*
 * Checks how steps that wait for points are stored, found, aged and removed, and how the return
 * key is kept. The tests write through the real storage module and move a fake clock, because a
 * record's age decides whether it can still be read. Most start from the three sample records
 * below and change one field at a time.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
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
/**
 * The request id follows from the task: 't1' gives 'r-t1'. Two such records share their chat but
 * get keys of their own.
 */
const resume = (taskId: string): PointsContinuationRecord => ({
  ownerId: 'lin',
  kind: 'background-resume',
  chatId: 'c1',
  taskId,
  requestId: `r-${taskId}`,
})

/**
 * Has no `givenAt`, and saving doesn't stamp a 'writing' record. A test that wants it readable
 * must add the time itself.
 */
const yes: PointsContinuationRecord = { ownerId: 'lin', kind: 'writing', chatId: 'c1', contractKey: 'k1' }

beforeEach(() => {
  window.localStorage.clear()
  // Only `Date` is faked; timers and promises run as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(() => void vi.useRealTimers())

it('keeps every waiting step apart, each for its owner', () => {
  const [first, second] = [resume('t1'), resume('t2')].map((record) => savePointsContinuation(storage, record))
  savePointsContinuation(storage, turn)
  expect(first).not.toBe(second)
  expect(readPointsContinuation(storage, 'lin', second ?? '')).toMatchObject(resume('t2'))
  // The right key is not enough: the record's owner must match too.
  expect(readPointsContinuation(storage, 'chen', second ?? '')).toBeNull()
  expect(findPointsContinuation(storage, 'chen')).toBeNull()
  expect(findPointsContinuation(storage, 'lin', { taskId: 't2' })).toMatchObject(resume('t2'))
  // All three records are in chat c1, so only the excluded kind singles out the turn.
  expect(findPointsContinuation(storage, 'lin', { chatId: 'c1', excludeKind: 'background-resume' })).toMatchObject(turn)
  // A freshly built record matches the stored one because removal compares the ids and the kind,
  // not `givenAt`.
  removePointsContinuation(storage, 'lin', resume('t1'))
  expect(findPointsContinuation(storage, 'lin', { taskId: 't1' })).toBeNull()
  expect(findPointsContinuation(storage, 'lin', { kind: 'background-resume' })).toMatchObject(resume('t2'))
})

// Each case breaks one rule: a turn without its request id, a chat id one over the limit of 512, a
// voice step without its message id, and an empty owner.
it.each([
  { ...turn, requestId: undefined },
  { ...turn, chatId: 'c'.repeat(513) },
  { ...turn, kind: 'voice' },
  { ...turn, ownerId: '' },
])('passes over what can never go on: %j', (record) => {
  const key = 'lumo.creation-points-continuation.v1'
  // Stamped with the present time, so that age can't be why it is passed over.
  storage.set(key, { givenAt: Date.now(), ...record })
  storage.set('lumo.other', { ...turn, givenAt: Date.now() })
  // Removal goes through the readable records only, so the broken one stays in the storage.
  removePointsContinuation(storage, 'lin')
  expect(findPointsContinuation(storage, 'lin')).toBeNull()
  expect(readPointsContinuation(storage, 'lin', 'lumo.other')).toBeNull()
  expect(storage.get(key)).toBeDefined()
})

it.each<PointsContinuationRecord>([
  turn,
  { ...turn, kind: 'voice', requestId: 'r1', voiceMessageId: 'v1' },
  { ...turn, kind: 'background-start' },
  resume('t1'),
  { ...yes, givenAt: Date.now() },
])('lets a step wait for a day after its owner last went to buy points, and a yes after it was said: $kind', (step) => {
  const letHoursPass = (hours: number) => vi.setSystemTime(Date.now() + hours * 3_600_000)
  const find = () => findPointsContinuation(storage, 'lin')
  savePointsContinuation(storage, step)
  letHoursPass(23)
  // It was refused again, and its owner goes once more.
  savePointsContinuation(storage, find()!)
  // This is 25 hours after the first save. The 'writing' record kept its first stamp and is too
  // old, while the others were stamped again and are 2 hours old.
  letHoursPass(2)
  expect(find()?.kind).toBe(step.kind === 'writing' ? undefined : step.kind)
  letHoursPass(23)
  expect(find()).toBeNull()
})

it.each([
  turn,
  resume('t1'),
  yes,
  // The phone's clock was set back by a month.
  { ...turn, givenAt: Date.now() + 30 * 24 * 3_600_000 },
])('passes over what nobody knows the age of: $kind', (step) => {
  // Stored directly, because saving would stamp the turn and the resume step. A missing time
  // counts as 0, far more than a day ago.
  storage.set('lumo.creation-points-continuation.v1', step)
  expect(findPointsContinuation(storage, 'lin')).toBeNull()
})

it('finds what a phone has kept that can not list its keys', () => {
  const { get, set, remove } = storage
  // Without `keys`, the record goes under the single key, which a storage with `keys` also looks
  // up.
  const key = savePointsContinuation({ get, set, remove }, turn)
  expect(findPointsContinuation({ get, set, remove }, 'lin')).toMatchObject(turn)
  expect(findPointsContinuation(storage, 'lin')).toMatchObject(turn)
  expect(readPointsContinuation(storage, 'lin', key)).toMatchObject(turn)
})

it('comes back to the step that was paid for, and forgets only that one', () => {
  setContinuationReturn('lin', 'k2')
  // Another key must leave the stored one alone.
  clearContinuationReturn('lin', 'k1')
  expect(readContinuationReturn('lin')).toBe('k2')
  expect(readContinuationReturn('')).toBe('')
  clearContinuationReturn('lin', 'k2')
  expect(readContinuationReturn('lin')).toBe('')
})
