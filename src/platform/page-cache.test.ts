/*
 * Checks the page cache through its public calls and through what is left in `localStorage`. One
 * cache serves all tests, so storage, clock and switch are reset before each. Time moves only
 * where a test sets it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPageCache } from './page-cache'

let isEnabled = true
const cache = createPageCache({ enabled: () => isEnabled })

beforeEach(() => {
  // Only `Date` is faked, so real timers keep running. Entries written at 1000 for 500 ms are
  // still there at 1499 and gone at 1500.
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 })
  localStorage.clear()
  isEnabled = true
})

afterEach(() => void vi.useRealTimers())

it('shows an entry until its time is over, and then forgets it', async () => {
  await cache.write('feed', 'recommend', 1, ['a'], 500)
  vi.setSystemTime(1499)
  expect(await cache.read('feed', 'recommend', 1)).toEqual({ data: ['a'] })
  vi.setSystemTime(1500)
  expect(await cache.read('feed', 'recommend', 1)).toBeNull()
  expect(localStorage).toHaveLength(0)
})

// Written at 9000, the entry would last until 9500 by the old clock. It is gone at 8600 all the
// same, 500 ms after the read at 8100.
it('shows an entry also after the clock was set back, and no longer than any other', async () => {
  vi.setSystemTime(9000)
  await cache.write('feed', 'recommend', 1, ['a'], 500)
  vi.setSystemTime(8100)
  expect(await cache.read('feed', 'recommend', 1)).not.toBeNull()
  vi.setSystemTime(8600)
  expect(await cache.read('feed', 'recommend', 1)).toBeNull()
})

it.each([0, -1, Number.NaN, Number.POSITIVE_INFINITY])('stores nothing that lives for %s ms', async (ttlMs) => {
  expect(await cache.write('feed', 'recommend', 1, ['a'], ttlMs)).toBe(false)
  expect(localStorage).toHaveLength(0)
})

it('never clears the ceremony recordings that share its prefix', async () => {
  // Its key begins like the cache's own, so clearing by that prefix alone would delete it.
  localStorage.setItem('lumo.cache.premiere-ceremony.draft.p1', '"recording"')
  await cache.write('works', 'mine', 2, [], 500)
  await cache.write('feed', 'recommend', 1, [], 500)
  await cache.removeDomain('works')
  expect(await cache.read('feed', 'recommend', 1)).not.toBeNull()
  await cache.clearAll()
  expect(Object.keys(localStorage)).toEqual(['lumo.cache.premiere-ceremony.draft.p1'])
})

it('reads, writes and removes nothing while it is switched off', async () => {
  await cache.write('feed', 'recommend', 1, ['a'], 500)
  isEnabled = false
  expect(await cache.read('feed', 'recommend', 1)).toBeNull()
  expect(await cache.write('feed', 'follow', 1, ['b'], 500)).toBe(false)
  // Has no effect while switched off: the entry is found again below.
  await cache.clearAll()
  isEnabled = true
  expect(await cache.read('feed', 'recommend', 1)).not.toBeNull()
})
