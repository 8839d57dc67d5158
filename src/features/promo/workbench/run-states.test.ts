/*
 * Pins how an operation and its run are judged together, how long a pending record is read again,
 * and that picture fingerprints ignore order. Fake timers surround each test, so the polling runs
 * without real waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { digestJson, isPromoRunInFlight, isPromoRunResumable, isPromoRunStopped } from './run-states'
import { mediaFingerprintKeys, pollWhilePending } from './run-states'
import { medium } from './records/test-records'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// An unknown outcome keeps a blocked operation in flight, while a timeout stops it. In the fourth
// row the run is itself unknown, so it isn't stopped, and its state differs from the operation's,
// so it can't be resumed.
it.each([
  ['blocked', 'blocked', 'image_submit_unknown', { inFlight: true, stopped: false, resumable: true }],
  ['blocked', 'blocked', 'processing_tool_timeout', { inFlight: false, stopped: true, resumable: true }],
  ['blocked', 'blocked', 'processing_cancelled', { inFlight: false, stopped: true, resumable: false }],
  ['blocked', 'unknown', 'processing_cancelled', { inFlight: false, stopped: false, resumable: false }],
  ['unknown', 'unknown', 'database_lock_timeout', { inFlight: true, stopped: false, resumable: false }],
  ['cancelled', 'running', null, { inFlight: false, stopped: true, resumable: false }],
])('judges an operation %s with its run %s for %s', (state, runState, issue, judgement) => {
  const operation = { state, run: { state: runState, issue_code: issue } }
  expect({
    inFlight: isPromoRunInFlight(operation),
    stopped: isPromoRunStopped(operation),
    resumable: isPromoRunResumable(operation),
  }).toEqual(judgement)
})

it('reads again every three seconds, and no more once nobody asks', async () => {
  let isWanted = true
  const reread = vi.fn(() => Promise.resolve({ state: 'pending' }))
  const last = pollWhilePending({ state: 'pending' }, reread, () => isWanted)
  // Rereads happen at 3000 and 6000 ms. The pause ending at 9000 finds nobody asking and leaves
  // before a third.
  await vi.advanceTimersByTimeAsync(6000)
  isWanted = false
  await vi.advanceTimersByTimeAsync(3000)
  expect(await last).toEqual({ state: 'pending' })
  expect(reread).toHaveBeenCalledTimes(2)
  // A settled record comes back at once, without a pause or a reread.
  expect(await pollWhilePending({ state: 'ready' }, reread, () => true)).toEqual({ state: 'ready' })
})

it('knows a set of pictures in any order', () => {
  const [front, back] = [medium('front'), medium('back')]
  expect(mediaFingerprintKeys([front, back])).toEqual(mediaFingerprintKeys([back, front]))
  expect(digestJson(['外婆'])).toMatch(/^[0-9a-f]{64}$/)
})
