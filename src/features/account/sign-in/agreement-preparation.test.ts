/*
 * Checks when a preparation settles and with what result, using a screen whose geometry is
 * computed from a fake clock. Time is moved by hand, so the waits of up to 1500 ms cost nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createAgreementPreparation } from './agreement-preparation'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A screen whose lower edge moves for some time; nothing can be read while its keyboard is open. */
function screenMoving({ forMs, keyboardMs = 0 }: { forMs: number; keyboardMs?: number }) {
  const startedAt = performance.now()
  return createAgreementPreparation(async () => {
    const passed = performance.now() - startedAt
    return passed < keyboardMs ? undefined : [640, Math.min(passed, forMs)]
  })
}

async function settledAfter(result: Promise<boolean>): Promise<[boolean, number]> {
  const startedAt = performance.now()
  // Attached before the clock moves, so it notes the moment of settling and not the end of the
  // 2000 ms.
  const settled = result.then((isReady): [boolean, number] => [isReady, performance.now() - startedAt])
  await vi.advanceTimersByTimeAsync(2000)
  return settled
}

// Three equal samples 32 ms apart need 64 ms. With the keyboard gone at 320 ms they fall at 320,
// 352 and 384.
it.each([
  ['at once when it stands still', { forMs: 0 }, true, 64],
  ['once the keyboard is gone', { forMs: 0, keyboardMs: 320 }, true, 384],
  ['never while it keeps moving', { forMs: 5000 }, false, 1500],
])('is ready %s', async (_name, movement, isReady, afterMs) => {
  const [outcome, ms] = await settledAfter(screenMoving(movement).prepare())
  expect(outcome).toBe(isReady)
  expect(ms).toBeGreaterThanOrEqual(afterMs)
  expect(ms).toBeLessThan(afterMs + 40)
})

it('gives up an earlier preparation, and the last one when it is cancelled', async () => {
  const preparation = screenMoving({ forMs: 5000 })
  const [first, second] = [preparation.prepare(), preparation.prepare()]
  preparation.cancel()
  expect(await Promise.all([first, second])).toEqual([false, false])
})
