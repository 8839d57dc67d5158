/*
 * Covers the runner that lets only the newest request count, and the list helpers for load state,
 * shortest duration and refresh failures. Promises are settled by hand and the clock is faked, so
 * no test waits for real time.
 */
import { expect, it } from 'vitest'
import { createLatestRequestRunner } from './latest-request'
import { isManualRefreshFailure, listLoadState, withMinimumDuration } from './list-state'

it('marks the answer of a replaced run as outdated, and stops its work', async () => {
  const runner = createLatestRequestRunner()
  let firstSignal: AbortSignal | undefined
  let answerFirst: (answer: string) => void = () => {}
  const first = runner.run((signal) => {
    firstSignal = signal
    return new Promise<string>((resolve) => (answerFirst = resolve))
  })
  // Starting the second run aborts the first one's signal at once. The first promise still
  // resolves with its value, and callers must look at `current` before using it.
  const second = runner.run(async () => 'new')
  expect(firstSignal?.aborted).toBe(true)
  answerFirst('old')
  expect(await first).toEqual({ current: false, value: 'old' })
  expect(await second).toEqual({ current: true, value: 'new' })
})

it('drops the run in flight when it is aborted', async () => {
  const runner = createLatestRequestRunner()
  const run = runner.run(async () => 'late')
  runner.abort()
  expect(await run).toEqual({ current: false, value: 'late' })
  await expect(runner.run(() => Promise.reject(new Error('offline')))).rejects.toThrow('offline')
})

// Entries win over loading, loading over an error, and an error over the empty state, so a failed
// refresh doesn't hide a list that is already there.
it.each([
  [3, true, new Error('x'), 'ready'],
  [0, true, new Error('x'), 'loading'],
  [0, false, new Error('x'), 'error'],
  [0, false, null, 'empty'],
])('a list of %i entries (loading: %s, error: %s) is %s', (itemCount, loading, error, state) => {
  expect(listLoadState({ itemCount, loading, error })).toBe(state)
})

// Work and pause together last at least 400 ms: 100 leaves 300, and 600 leaves none. Time that
// seems to run backwards counts as 0, or the pause would last over an hour.
it.each([
  [100, 300],
  [600, 0],
  // The phone's date was set back by an hour.
  [-3_600_000, 400],
])('work of %i ms is followed by a pause of %i ms, also when it fails', async (workMs, pauseMs) => {
  let time = 1000
  let paused = 0
  const options = { now: () => time, sleep: async (ms: number) => void (paused += ms) }
  const work = async () => {
    time += workMs
    throw new Error('offline')
  }
  await expect(withMinimumDuration(work, options)).rejects.toThrow('offline')
  expect(paused).toBe(pauseMs)
})

it('tells only of refreshes that the user asked for', () => {
  expect(isManualRefreshFailure({ origin: 'manual', ok: false })).toBe(true)
  expect(isManualRefreshFailure({ origin: 'timer', ok: false })).toBe(false)
  expect(isManualRefreshFailure({ origin: 'manual', ok: true })).toBe(false)
})
