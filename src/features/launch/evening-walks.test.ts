/*
 * Walks three viewers through one evening on fake timers, in steps of 250 ms, while a seeded
 * source of chance disturbs now the evening, now a single viewer. The viewers gather their own
 * faults along the way, and the test reads them only at the end. That one source is shared by the
 * loop and the viewers, so an added draw can change what a seed plays from there on.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { openFollower } from '../../../tests/support/premiere-follower'
import { openEvening } from '../../../tests/support/premiere-evening'

const START_MS = Date.parse('2026-12-24T12:00:00Z')
const HOUR_MS = 3_600_000
const STEP_MS = 250
/** So long before its end nothing goes wrong any more. */
const CALM_SECONDS = 45

beforeEach(() => vi.useFakeTimers({ now: START_MS }))
afterEach(() => vi.useRealTimers())

// The seed also sets the clock: 1 notes the server time as it is, 2 an hour ahead, 3 an hour
// behind.
it.each(seedsOr([1, 2, 3, 4, 5, 6, 28, 51, 151, 369, 449, 571, 772]))(
  'keeps three viewers together through any evening (%s)',
  async (seed) => {
    const chance = createChance(seed)
    // Some phones' clocks are an hour off.
    noteServerTime(START_MS + ((seed % 3) - 1) * HOUR_MS, monotonicNowMs())
    const kind = chance.pick(['stage', 'stage', 'stitched', 'items'] as const) ?? 'stage'
    const evening = await openEvening({ kind, inSeconds: 5 })
    const viewers = [1, 2, 3].map(() => openFollower(evening, chance))
    const disturbances = [
      () => evening.change({ flowers: chance.pick([1, 3, 120]) }),
      () => evening.change({ growSeconds: chance.pick([4, 10]) }),
      () => evening.change({ restart: true }),
      () => evening.change({ eventsPerSecond: chance.pick([0, 1, 10]) }),
      () => evening.change({ replaceItem: chance.pick(['item-2', 'item-3']) }),
      () => {
        // The phones' clocks have slept.
        vi.setSystemTime(Date.now() + 8000)
        return evening.change({})
      },
    ]
    while (evening.secondsLeft() > -5) {
      const isCalm = evening.secondsLeft() < CALM_SECONDS
      // At four steps a second, a chance of 0.01 comes to about one change in 25 seconds.
      if (!isCalm && chance.isIn(0.01)) await chance.pick(disturbances)?.()
      for (const viewer of viewers) {
        if (!isCalm && chance.isIn(0.01)) viewer.disturb()
        viewer.step()
      }
      await vi.advanceTimersByTimeAsync(STEP_MS)
    }
    for (const viewer of viewers) viewer.leave()
    await evening.change({ eventsPerSecond: 0 })
    // Whatever still runs after everybody has left gets 20 seconds to finish, so a timer counted
    // below is one that stays.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(vi.getTimerCount()).toBe(0)
    expect(viewers.flatMap(({ faults }) => faults)).toEqual([])
  },
)
