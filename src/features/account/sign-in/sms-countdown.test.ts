/*
 * Moves the interval and the clock apart with fake timers to check that the countdown follows the
 * clock and leaves no timer behind.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useSmsCountdown } from './sms-countdown'

const scope = effectScope()
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('counts on while the user looks for the message in another app, where timers stand still', () => {
  const { countdown, startCountdown } = scope.run(() => useSmsCountdown())!
  startCountdown()
  vi.advanceTimersByTime(2000)
  expect(countdown.value).toBe(58)
  // Moves the clock without firing the interval. The next tick comes 33 seconds after the start
  // and takes the smaller of 57 and 27.
  vi.setSystemTime(Date.now() + 30_000)
  vi.advanceTimersByTime(1000)
  expect(countdown.value).toBe(27)
  expect(startCountdown()).toBe(false)
  vi.advanceTimersByTime(60_000)
  expect(countdown.value).toBe(0)
  expect(vi.getTimerCount()).toBe(0)
})

it('ends with its page', () => {
  const page = effectScope()
  page.run(() => useSmsCountdown().startCountdown())
  page.stop()
  expect(vi.getTimerCount()).toBe(0)
})
