import { beforeEach, expect, it } from 'vitest'
import { createPageCache } from './page-cache'

let nowMs = 0
let isEnabled = true
const cache = createPageCache({ now: () => nowMs, enabled: () => isEnabled })

beforeEach(() => {
  localStorage.clear()
  nowMs = 1000
  isEnabled = true
})

it('shows an entry until its time is over, and then forgets it', async () => {
  await cache.write('feed', 'recommend', 1, ['a'], 500)
  nowMs = 1499
  expect(await cache.read('feed', 'recommend', 1)).toEqual({ data: ['a'], ageMs: 499 })
  nowMs = 1500
  expect(await cache.read('feed', 'recommend', 1)).toBeNull()
  expect(localStorage).toHaveLength(0)
})

it('keeps an entry that seems to come from the future, because the clock may be set right again', async () => {
  await cache.write('feed', 'recommend', 1, ['a'], 500)
  nowMs = 900
  expect(await cache.read('feed', 'recommend', 1)).toBeNull()
  nowMs = 1100
  expect(await cache.read('feed', 'recommend', 1)).not.toBeNull()
})

it.each([0, -1, Number.NaN, Number.POSITIVE_INFINITY])('stores nothing that lives for %s ms', async (ttlMs) => {
  expect(await cache.write('feed', 'recommend', 1, ['a'], ttlMs)).toBe(false)
  expect(localStorage).toHaveLength(0)
})

it('never clears the ceremony recordings that share its prefix', async () => {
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
  await cache.clearAll()
  isEnabled = true
  expect(await cache.read('feed', 'recommend', 1)).not.toBeNull()
})
