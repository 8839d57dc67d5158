/*
 * Sends a listener through whole evenings with disturbances and program changes drawn from a seed,
 * moving the clock by 250 ms a step, and expects the listener's check to find nothing at the end.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { createChance, seedsOr } from '../../../../../tests/support/chance'
import { openEvening } from '../../../../../tests/support/premiere-evening'
import { openSpeechListener } from '../../../../../tests/support/speech-listener'
import { STAGE_PROGRESS_KEY } from './stage-progress'

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  storage.remove(STAGE_PROGRESS_KEY)
})
afterEach(() => vi.useRealTimers())

it.each(seedsOr([1, 2, 3, 4, 5, 6]))('lets nobody hear a second of a speech twice, or miss one (%s)', async (seed) => {
  const chance = createChance(seed)
  const evening = await openEvening({ kind: 'stage', pace: 0.3, speeches: chance.pick(['short', 'long', 'refused']) })
  const listener = openSpeechListener(evening, chance)
  while (evening.secondsLeft() > -150) {
    // Below -30 nothing disturbs or changes the evening any more, so from there to -150 an
    // interrupted speech has time to be finished before the check.
    const isCalm = evening.secondsLeft() < -30
    if (!isCalm && chance.isIn(0.03)) listener.disturb()
    if (!isCalm && chance.isIn(0.005)) await evening.change(chance.pick([{ growSeconds: 4 }, { restart: true }]) ?? {})
    listener.step()
    await vi.advanceTimersByTimeAsync(250)
  }
  expect(listener.check()).toEqual([])
  listener.close()
})
