/*
 * Runs the clock sync against a made-up server on fake timers, so that each journey takes an exact
 * time. The tests cover the choice among several answers, the growing waits after useless ones,
 * and the end of all measuring once the phone's clock is set.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createWatchClockSync } from './watch-clock-sync'

const SERVER_AHEAD_MS = 3_600_000

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** A server an hour ahead whose questions and answers take as long as told. */
function openServer(...journeys: { there?: number; back?: number }[]) {
  const server = { questions: 0 }
  const clock = createWatchClockSync(
    () => true,
    async () => {
      // The count also picks the journey; a question without one takes the default 5000 ms, which
      // the sync must refuse.
      const { there = 5000, back = 0 } = journeys[server.questions++] ?? {}
      await pause(there)
      const receivedAtMs = Date.now() + SERVER_AHEAD_MS
      await pause(back)
      return { receivedAtMs, sentAtMs: receivedAtMs }
    },
  )
  return { server, clock }
}

const measure = async (clock: ReturnType<typeof createWatchClockSync>) => {
  // Not awaited yet: the answers come only when the timers below run.
  const offset = clock.synchronize()
  await vi.runAllTimersAsync()
  return offset
}

it('believes the answer that was least on its way', async () => {
  const monotonicStart = performance.now()
  // Uneven journeys shift the offset by half their difference: 0, 150 and 250 ms here, so only the
  // first answer fits.
  const { clock } = openServer({ there: 20, back: 20 }, { there: 400, back: 100 }, { there: 900, back: 400 })
  const serverMs = 1_000_000 + SERVER_AHEAD_MS - monotonicStart
  expect(await measure(clock)).toBeCloseTo(serverMs, 0)
})

it('asks again after 5, 10 and 20 seconds while the answers are of no use', async () => {
  const { clock, server } = openServer()
  for (const waitMs of [5000, 10_000, 20_000]) {
    const asked = server.questions
    expect(await measure(clock)).toBeNull()
    expect([server.questions - asked, clock.waitMs()]).toEqual([3, waitMs])
    // One millisecond early, a call must return at once without asking.
    vi.advanceTimersByTime(waitMs - 1)
    expect(await clock.synchronize()).toBeNull()
    expect(server.questions - asked).toBe(3)
    vi.advanceTimersByTime(1)
  }
})

it('gives up for good when the clock of the phone is set meanwhile', async () => {
  const { clock, server } = openServer({ there: 100 })
  const offset = clock.synchronize()
  // Moves only the wall clock, by more than the 1000 ms tolerated, while the first question is on
  // its way.
  vi.setSystemTime(Date.now() + 2000)
  await vi.runAllTimersAsync()
  expect([await offset, clock.isSealed(), server.questions]).toEqual([null, true, 1])
  expect(await clock.synchronize()).toBeNull()
  expect(server.questions).toBe(1)
})
