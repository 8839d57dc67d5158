/*
 * Tests how the cache is measured, remembered and cleared, with local storage and a posed web view
 * module as its sources. An account is signed in before each test, because figures are remembered
 * only for the current account.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { COVER_KEY_PREFIX } from '@/platform/cover-file-cache'
import { storage } from '@/platform/storage'
import { clearAppCache, peekCacheStatistics, readCacheStatistics } from './cache-statistics'
import { formatCacheSize } from './measure-cache'

const DRAFT = 'lumo.cache.premiere-ceremony.draft.linwan.d1'

beforeEach(() => getAccountState().login('linwan'))
// The shell goes before the clearing, so that clearAppCache doesn't wait for a posed module that
// never answers.
afterEach(async () => {
  window.localStorage.clear()
  delete window.tavloShell
  await clearAppCache()
  getAccountState().logout()
  vi.useRealTimers()
})

function poseResources(size: () => Promise<number>, clear = async (): Promise<void> => undefined): void {
  window.tavloShell = { ready: Promise.resolve(), modules: { resourceCache: { size, clear } } }
}

it.each([
  [Number.NaN, '0 B'],
  [0, '0 B'],
  [1, '1 KB'],
  [1024 * 1024 - 1, '1024 KB'],
  [1024 * 1024, '1.0 MB'],
])('says that %d bytes are %s', (bytes, label) => {
  expect(formatCacheSize(bytes)).toBe(label)
})

it('counts and clears what can be loaded again, and nothing that somebody has made', async () => {
  let bytes = 5000
  poseResources(
    async () => bytes,
    async () => void (bytes = 100),
  )
  // As JSON this is five bytes: two quotes and three for the character in UTF-8. With the web
  // view's 5000 that gives 5005 other bytes, and the cover's 700 make it 5705, which rounds up to
  // 6 KB.
  storage.set('lumo.cache.feed.a.v1', '雨')
  storage.set(`${COVER_KEY_PREFIX}m1`, { mediaId: 'm1', path: 'a.png', fetchedAt: 1, bytes: 700 })
  storage.set(DRAFT, { voice: 'mine' })
  storage.set('lumo.me.font-scale', 'large')
  expect(await readCacheStatistics()).toEqual({
    ok: true,
    data: { totalBytes: 5705, imageBytes: 700, videoBytes: 0, otherBytes: 5005, label: '6 KB' },
  })
  // 5705 before, less the 100 that the web view still reports, gives 5605.
  expect(await clearAppCache()).toMatchObject({ ok: true, data: { totalBytes: 100, clearedBytes: 5605 } })
  expect(storage.keys().sort()).toEqual([DRAFT, 'lumo.me.font-scale'])
  expect(peekCacheStatistics('linwan')).toMatchObject({ totalBytes: 100 })
})

it('remembers a figure for a minute, for its owner, and none that was measured before a clearing', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  await readCacheStatistics()
  expect(peekCacheStatistics('linwan')).toMatchObject({ label: '0 B' })
  expect(peekCacheStatistics('chenmo')).toBeNull()
  // One millisecond past the limit, since an age of exactly 60,000 still counts.
  vi.setSystemTime(Date.now() + 60_001)
  expect(peekCacheStatistics('linwan')).toBeNull()

  let answer = (_bytes: number): void => undefined
  poseResources(async () => new Promise((resolve) => (answer = resolve)))
  // This reading starts in the epoch before the clearing. Its caller still gets the result, but it
  // mustn't replace the figure that the clearing remembers.
  const early = readCacheStatistics()
  await vi.waitFor(() => expect(answer(9000)).toBeUndefined())
  delete window.tavloShell
  await clearAppCache()
  await early
  expect(peekCacheStatistics('linwan')).toMatchObject({ totalBytes: 0 })
})

it('gives up on a web view that never answers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  poseResources(async () => new Promise(() => undefined))
  const reading = readCacheStatistics()
  // As long as the limit in runtimeResourceCache, whose error measureCacheStatistics turns into a
  // message.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await reading).toEqual({ ok: false, message: '暂时无法读取缓存，请稍后重试' })
})
