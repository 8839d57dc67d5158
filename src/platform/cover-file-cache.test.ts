/*
 * Runs the cover cache against a pretend disk, a map from path to size that the injected callbacks
 * read and change, while the records go through localStorage. The tests compare both sides,
 * because a record without its file, or a file under the wrong record, must not pass for a cover.
 * The tests of the time limit and of the picture check build their own cache, the latter with no
 * callbacks, so that it runs through the shell's file module. Storage outlives a cache, so it is
 * emptied before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { COVER_KEY_PREFIX, createCoverFileCache } from './cover-file-cache'
import type { FileModule } from './shell'

const URL = 'https://media.example/cover.jpg'

/**
 * Paths carry the number of the download attempt, failed ones included, so '/kept/2.jpg' proves
 * that a second download took place.
 */
function openCache() {
  const files = new Map<string, number>()
  const downloads: string[] = []
  const cache = createCoverFileCache({
    async downloadFile(url) {
      downloads.push(url)
      if (url.includes('missing')) throw new Error('cover_download_failed')
      const path = `/kept/${downloads.length}.jpg`
      files.set(path, 20)
      return { path, bytes: 20 }
    },
    fileExists: async (path) => files.has(path),
    fileBytes: async (path) => files.get(path) ?? 0,
    removeFile: async (path) => void files.delete(path),
  })
  return { cache, files, downloads }
}

beforeEach(() => localStorage.clear())

it('downloads a cover once, however many places show it', async () => {
  const { cache, downloads } = openCache()
  const both = await Promise.all([cache.resolveSrc('m1', URL), cache.resolveSrc(' m1 ', URL)])
  // The third call has no address, so only the kept file can answer it.
  expect([...both, await cache.resolveSrc('m1', null)]).toEqual(['/kept/1.jpg', '/kept/1.jpg', '/kept/1.jpg'])
  expect(downloads).toHaveLength(1)
})

it('downloads again when the file has disappeared', async () => {
  const { cache, files } = openCache()
  await cache.resolveSrc('m1', URL)
  // The record stays behind. Without its file it counts as no cover, so the next call gives null
  // and the one with an address downloads anew.
  files.clear()
  expect(await cache.resolveSrc('m1', null)).toBeNull()
  expect(await cache.resolveSrc('m1', URL)).toBe('/kept/2.jpg')
})

it.each([
  ['m1', 'https://media.example/missing.jpg', 'https://media.example/missing.jpg'],
  ['  ', URL, URL],
  ['  ', 'ftp://media.example/cover.jpg', null],
])('falls back to the address (%j, %s)', async (mediaId, url, source) => {
  expect(await openCache().cache.resolveSrc(mediaId, url)).toBe(source)
})

it('shares only a cover that belongs to the asked media', async () => {
  const { cache, files } = openCache()
  files.set('/kept/other.jpg', 5)
  // The file exists and the record is well formed. Only the id inside it, m2 under the key of m1,
  // can make the answer null.
  const record = { mediaId: 'm2', path: '/kept/other.jpg', fetchedAt: 1, bytes: 5 }
  localStorage.setItem(`${COVER_KEY_PREFIX}m1`, JSON.stringify(record))
  expect(await cache.readShareCover('m1')).toBeNull()
})

it('takes files and records away when it is cleared', async () => {
  const { cache, files } = openCache()
  await cache.resolveSrc('m1', URL)
  expect(await cache.listBytes()).toBe(20)
  await cache.clearAll()
  expect([files.size, localStorage.length]).toEqual([0, 0])
})

it('gives a download up after a minute, and frees its connection', async () => {
  vi.useFakeTimers()
  let isEnded = false
  const cache = createCoverFileCache({
    // This promise never settles, so only the time limit can end the wait.
    downloadFile: (_url, signal) => new Promise(() => signal.addEventListener('abort', () => (isEnded = true))),
  })
  const source = cache.resolveSrc('m1', URL)
  await vi.advanceTimersByTimeAsync(59_000)
  expect(isEnded).toBe(false)
  await vi.advanceTimersByTimeAsync(1000)
  expect([await source, isEnded]).toEqual([URL, true])
  vi.useRealTimers()
})

it('keeps the two thousand newest covers, and whatever is looked at before its turn comes', async () => {
  const { cache, files } = openCache()
  // Ages run from 0 to 2002, so the three oldest, 0 to 2, are surplus. Looking at 1 spares it, and
  // 2001 covers remain.
  for (let index = 0; index < 2003; index += 1) {
    files.set(`/kept/old-${index}.jpg`, 5)
    const record = { mediaId: `old-${index}`, path: `/kept/old-${index}.jpg`, fetchedAt: index, bytes: 5 }
    localStorage.setItem(`${COVER_KEY_PREFIX}old-${index}`, JSON.stringify(record))
  }
  expect(await cache.resolveSrc('old-1', null)).toBe('/kept/old-1.jpg')
  await vi.waitFor(() => expect(files.size).toBe(2001))
  const isKept = (index: number): boolean => files.has(`/kept/old-${index}.jpg`)
  expect([0, 1, 2, 3].map(isKept)).toEqual([false, true, false, true])
  expect(localStorage).toHaveLength(2001)
})

it('keeps no web page in place of a cover', async () => {
  const keep = vi.fn(async (path: string) => path.replace('/tmp', '/kept'))
  const download = vi.fn(async () => ({ status: 200, temporaryPath: '/tmp/1' }))
  const files: FileModule = { download, keep, size: async () => 20, remove: async () => undefined }
  window.tavloShell = { ready: Promise.resolve(), modules: { files } }
  const decode = vi.spyOn(Image.prototype, 'decode').mockRejectedValueOnce(new Error('no picture'))
  const cache = createCoverFileCache()
  // The first picture fails to decode, so its address is the answer and nothing is recorded. The
  // second call therefore downloads again and keeps the file.
  expect([await cache.resolveSrc('m1', URL), await cache.resolveSrc('m1', URL)]).toEqual([URL, '/kept/1'])
  expect(keep).toHaveBeenCalledTimes(1)
  decode.mockRestore()
  delete window.tavloShell
})
