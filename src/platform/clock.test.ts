import { afterEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, readMonotonicClockMs, readTimeOriginMs } from './clock'

// The test runner itself needs the clock between two files.
afterEach(() => {
  vi.unstubAllGlobals()
  delete window.tavloShell
})

it.each<[string, (() => number) | undefined, number]>([
  ['the phone itself', () => 5_000, 5_000],
  ['a phone that fails', () => JSON.parse('{'), Number.NaN],
  ['no clock at all', undefined, Number.NaN],
])('reads the time from %s where the page has no clock', (_name, uptimeMs, expected) => {
  vi.stubGlobal('performance', undefined)
  window.tavloShell = { ready: Promise.resolve(), modules: uptimeMs ? { clock: { uptimeMs } } : {} }
  expect(readMonotonicClockMs()).toBe(expected)
  expect([Math.abs(monotonicNowMs() - Date.now()) < 1000, readTimeOriginMs()]).toEqual([true, 0])
})
