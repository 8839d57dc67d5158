/*
 * Runs usePolling on fake timers within an effect scope and counts its reads: one at a time, none
 * while they aren't needed, and fewer while they fail.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { usePolling } from './use-polling'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('waits for reads that take longer than the pause, and asks for nothing while it is not needed', async () => {
  const isNeeded = shallowRef(true)
  let [open, most, reads] = [0, 0, 0]
  const scope = effectScope()
  scope.run(() =>
    usePolling({
      pauseMs: 2000,
      isNeeded: () => isNeeded.value,
      async read() {
        reads += 1
        most = Math.max(most, (open += 1))
        await new Promise((resolve) => setTimeout(resolve, 5000))
        open -= 1
      },
    }),
  )
  await vi.advanceTimersByTimeAsync(30_000)
  // Ticks come every 2 s and a read takes 5 s, so reads begin at 2, 8, 14, 20 and 26 s.
  expect([most, reads]).toEqual([1, 5])
  isNeeded.value = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reads).toBe(5)
  isNeeded.value = true
  scope.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reads).toBe(5)
})

it('reads less often while that fails, and as before once any read has worked', async () => {
  const hasFailed = shallowRef(true)
  const read = vi.fn(async () => undefined)
  const scope = effectScope()
  scope.run(() => usePolling({ pauseMs: 5000, isNeeded: () => true, hasFailed: () => hasFailed.value, read }))
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  read.mockClear()
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  // Ten minutes hold 120 ticks of 5 s, but after long failing just one in twelve reads. Once
  // hasFailed is false, 10 s bring two more.
  expect(read).toHaveBeenCalledTimes(10)
  hasFailed.value = false
  await vi.advanceTimersByTimeAsync(10_000)
  expect(read).toHaveBeenCalledTimes(12)
  scope.stop()
})
