/*
 * Checks how the progress of speeches is kept in storage: how many evenings stay and for how long,
 * and that a broken entry doesn't take its neighbours with it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import {
  readStageProgress,
  readStageProgressEntries,
  STAGE_PROGRESS_KEY,
  writeStageProgress,
  type CeremonyProgress,
} from './stage-progress'

const opening: CeremonyProgress = {
  kind: 'opening',
  itemId: 'item-1',
  motion: 'speech',
  positionSeconds: 12.7,
  expiresAt: null,
  token: 'token',
}
const curtain: CeremonyProgress = { ...opening, kind: 'curtain', itemId: 'item-5', motion: 'complete', token: null }

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  vi.useRealTimers()
  storage.remove(STAGE_PROGRESS_KEY)
})

const scopes = () => readStageProgressEntries().map(({ scope }) => scope)

it('remembers the last eight evenings for a quarter of an hour', () => {
  for (let evening = 1; evening <= 8; evening += 1) writeStageProgress(`evening-${evening}`, { opening })
  vi.setSystemTime(Date.now() + 60_000)
  writeStageProgress('evening-1', { opening, curtain })
  writeStageProgress('evening-9', { opening })
  // The latest write comes first. Nine evenings are one too many, so evening-2 goes: evening-1 was
  // as old, but writing it again has moved it up.
  expect(scopes()).toEqual(['evening-9', 'evening-1', ...[8, 7, 6, 5, 4, 3].map((evening) => `evening-${evening}`)])
  expect(readStageProgress('evening-1')).toEqual({ opening, curtain })
  // The first writes are now 15 minutes and 1 ms old and have expired; the two of a minute later
  // still have almost a minute left.
  vi.setSystemTime(Date.now() + 14 * 60_000 + 1)
  expect(scopes()).toEqual(['evening-9', 'evening-1'])
})

it('loses no more than what is broken', () => {
  const { expiresAt: _, ...withoutExpiry } = opening
  // The broken values are a missing field, a curtain filed under 'opening', a negative position
  // and null. Each costs only the opening, and the stray '?' in the list costs nothing.
  for (const broken of [withoutExpiry, curtain, { ...opening, positionSeconds: -1 }, null]) {
    const keepUntilMs = Date.now() + 1000
    storage.set(STAGE_PROGRESS_KEY, ['?', { scope: 'evening', keepUntilMs, value: { opening: broken, curtain } }])
    expect(readStageProgress('evening')).toEqual({ curtain })
  }
  storage.set(STAGE_PROGRESS_KEY, 'not a list')
  expect(readStageProgress('evening')).toEqual({})
})
