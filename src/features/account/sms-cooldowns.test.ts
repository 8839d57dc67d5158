/*
 * Checks that a wait is found by the digits of a number and runs by elapsed time, not by the date
 * on the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { createSmsCooldowns } from './sms-cooldowns'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('makes a phone wait for its next code, however its number is written and whatever its clock is set to', () => {
  const cooldowns = createSmsCooldowns()
  cooldowns.start('138 0013-8000', 60)
  vi.setSystemTime(Date.now() - 86_400_000)
  // A browser may learn the server's time only now.
  noteServerTime(Date.now() - 86_400_000, monotonicNowMs())
  vi.advanceTimersByTime(59_000)
  expect(cooldowns.remainingSeconds('13800138000')).toBe(1)
  vi.advanceTimersByTime(1000)
  expect(cooldowns.remainingSeconds('13800138000')).toBe(0)
  // Has no digits, so nothing is stored; otherwise all texts without digits would share one wait.
  cooldowns.start('phone', 60)
  expect(cooldowns.remainingSeconds('')).toBe(0)
})
