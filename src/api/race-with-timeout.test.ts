/*
 * Runs the race on fake timers and checks each way it can end: the operation finishes, the time
 * runs out, the caller aborts midway, or the caller had aborted before. A timer count of zero
 * shows that no timeout is left behind.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { raceWithTimeout } from './race-with-timeout'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const timeoutError = new Error('too late')
const abortError = new Error('given up')
const forever = new Promise<never>(() => undefined)

it('stops the clock once the operation is done', async () => {
  await expect(raceWithTimeout(async () => 'done', { timeoutMs: 10, timeoutError })).resolves.toBe('done')
  expect(vi.getTimerCount()).toBe(0)
})

it.each([
  ['the time is up', timeoutError, () => vi.advanceTimersByTime(10)],
  ['the caller gives up', abortError, (caller: AbortController) => caller.abort()],
])('tells the operation when %s', async (_name, error, happen) => {
  const caller = new AbortController()
  const reasons: unknown[] = []
  const race = raceWithTimeout(
    (signal) => {
      signal.addEventListener('abort', () => reasons.push(signal.reason))
      return forever
    },
    { timeoutMs: 10, timeoutError, signal: caller.signal, abortError },
  )
  // Caught before anything happens, so the rejection is handled from the start and the very error
  // object can be compared.
  const outcome = race.catch((reason: unknown) => reason)
  // The operation starts one microtask after the call. Without this step the abort would come
  // first, the operation would never start, and `reasons` would stay empty.
  await Promise.resolve()
  happen(caller)
  expect(await outcome).toBe(error)
  expect(reasons).toEqual([error])
  expect(vi.getTimerCount()).toBe(0)
})

it('never starts what was given up before', async () => {
  const operation = vi.fn(async () => 'done')
  const options = { timeoutMs: 10, timeoutError, signal: AbortSignal.abort(), abortError }
  await expect(raceWithTimeout(operation, options)).rejects.toBe(abortError)
  expect(operation).not.toHaveBeenCalled()
})
