/*
 * Moves fake time by hand to check how pauses and rates change a delay, and that cleared,
 * cancelled or disposed schedulers run nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPausableScheduler } from './pausable-scheduler'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('counts neither a pause nor the time that has passed at another rate', () => {
  const scheduler = createPausableScheduler()
  const done: string[] = []
  scheduler.schedule(() => done.push('tear'), 1000)
  const cancel = scheduler.schedule(() => done.push('join'), 700)
  vi.advanceTimersByTime(400)
  scheduler.setPaused(true)
  vi.advanceTimersByTime(60_000)
  scheduler.setPaused(false)
  scheduler.setRate(2)
  cancel()
  // "tear" used 400 of its 1000 ms before the pause; the 600 left take 300 ms at rate 2, so 299
  // aren't enough.
  vi.advanceTimersByTime(299)
  expect(done).toEqual([])
  vi.advanceTimersByTime(1)
  expect(done).toEqual(['tear'])
})

it('runs nothing after it was cleared or is gone', () => {
  const scheduler = createPausableScheduler()
  const task = vi.fn()
  scheduler.schedule(task, 10)
  scheduler.clear()
  scheduler.schedule(task, 10)
  scheduler.dispose()
  // After disposal even an invalid delay is accepted, and what is returned can still be called.
  scheduler.schedule(task, Number.NaN)()
  scheduler.setPaused(true)
  vi.runAllTimers()
  expect(task).not.toHaveBeenCalled()
})
