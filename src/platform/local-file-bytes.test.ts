/*
 * Reads files through an imitated phone, through adapters given directly and through a stubbed
 * `fetch`. The phone keeps its files in a map, so a test can see afterwards which copies in
 * `_doc/` are left. `fetch` fails unless a test replaces it, so that a read on the phone can't
 * succeed by that way unnoticed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  formatPromoFileReadError,
  localFileUrl,
  readLocalFileBytes,
  resolveReadLocalFileAdapters,
  type ReadLocalFileOptions,
} from './local-file-bytes'
import type { NativeFile, NativeFileModule } from './shell'

const bytesOf = (text: string): Uint8Array => new TextEncoder().encode(text)
const textOf = (bytes: Uint8Array): string => new TextDecoder().decode(bytes)

/**
 * Long enough for reads that run at once to get in each other's way, and longer than the 1 ms that
 * one test allows an attempt.
 */
const letOthersRun = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 5))

/** A phone with these files. Like many, it reads only what lies in the app's own folder. */
function openPhone(contents: Record<string, string>, system: 'android' | 'ios' = 'ios') {
  const files = new Map(Object.entries(contents))
  const keyOf = (address: string): string => address.replace(/^file:\/\//, '')
  const find = (address: string): string => {
    const content = files.get(keyOf(address))
    // Compares with undefined, so an empty file is found, with size 0.
    if (content === undefined) throw Object.assign(new Error('not found'), { code: 14 })
    return content
  }
  const open = async (address: string): Promise<NativeFile> => {
    const { length: size } = find(address)
    // Looks the content up again after the wait. A copy that was removed or overwritten meanwhile
    // would show as a failure or as another file's bytes. Outside `_doc/` it gives undefined, so
    // the caller has to copy first.
    const read = async () => {
      await letOthersRun()
      return address.startsWith('_doc/') ? bytesOf(find(address)) : undefined
    }
    return { fullPath: address, localUrl: address, size, read }
  }
  const nativeFiles: NativeFileModule = {
    open,
    async copy(address, folder, name) {
      await letOthersRun()
      // Two copies of the same name would overwrite each other here. For a missing file `find`
      // throws before anything is set, so no empty copy is left.
      files.set(folder + name, find(address))
      return open(folder + name)
    },
    rename: open,
    remove: async (address) => void files.delete(address),
    toLocalUrl: () => '',
    toAbsolutePath: (path) => keyOf(path),
    readBase64: system === 'android' ? async (path) => btoa(find(path)) : undefined,
  }
  const read = async (path: string, options?: ReadLocalFileOptions) =>
    textOf(await readLocalFileBytes(path, resolveReadLocalFileAdapters({ nativeFiles }), options))
  return { read, copies: () => [...files.keys()].filter((path) => path.startsWith('_doc/')) }
}

beforeEach(() => void vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch'))))
afterEach(() => void vi.useRealTimers())

it('gives two reads at once their own bytes, and leaves no copy behind', async () => {
  const { read, copies } = openPhone({ '/album/shot.png': 'a picture', '/takes/1.wav': 'a voice' })
  expect(await Promise.all([read('/album/shot.png'), read('/takes/1.wav')])).toEqual(['a picture', 'a voice'])
  // Polled, because the copies may also go a little after the reads have answered.
  await expect.poll(copies).toEqual([])
})

it.each(['android', 'ios'] as const)('fails for a missing file on %s, whatever was read before', async (system) => {
  const { read } = openPhone({ '/album/shot.png': 'a picture' }, system)
  // Succeeds first, so that bytes kept from this read would show as a false success of the next
  // one.
  expect(await read('/album/shot.png')).toBe('a picture')
  await expect(read('/takes/lost.wav')).rejects.toThrow('读取视频失败')
})

it('never reads half a copy, and removes one that arrives too late', async () => {
  const { read, copies } = openPhone({ '/takes/1.wav': 'a voice' })
  // The copy takes 5 ms and the attempt only 1, so the read has failed before the copy is there.
  // The wait below lets it arrive, and the empty list then shows that it was removed.
  await expect(read('/takes/1.wav', { attemptTimeoutMs: 1 })).rejects.toThrow('读取视频失败')
  await letOthersRun()
  expect(copies()).toEqual([])
})

it('goes on to the next reader when one fails', async () => {
  // Answers with the address itself, so the result tells what was fetched. The phone holds no
  // files, which makes its own readers fail first.
  vi.stubGlobal('fetch', async (url: string) => new Response(url, { status: url.startsWith('_doc/') ? 200 : 404 }))
  const { read } = openPhone({}, 'android')
  expect(await read('_doc/take.wav')).toBe('_doc/take.wav')
})

// A declared size of 4 cuts the ten bytes to 'abcd', while 0 counts as unknown and cuts nothing.
// The limit is inclusive: 10 lets ten bytes pass, 9 doesn't.
it.each([
  [{ declaredBytes: 4 }, 'abcd'],
  [{ declaredBytes: 0 }, 'abcdefghij'],
  [{ maxBytes: 10 }, 'abcdefghij'],
  [{ maxBytes: 9 }, '读取结果 缓冲=0.0MB 超过 100MB（相册 -）'],
])('reads ten bytes with %j as %s', async (options, outcome) => {
  const adapters = resolveReadLocalFileAdapters({ files: { read: async () => 'abcdefghij' } })
  // Turns success and failure alike into a string, so one table can hold both.
  const result = await readLocalFileBytes('/any', adapters, options).then(textOf, (error: Error) => error.message)
  expect(result).toBe(outcome)
})

it('gives up on a phone that never answers', async () => {
  // Has to come before the read starts, or its timeout would run on the real clock.
  vi.useFakeTimers()
  const read = readLocalFileBytes(
    '/any',
    { fileSystemRead: () => new Promise(() => undefined) },
    { declaredBytes: 12_582_912 },
  )
  // Attached before the clock moves: a rejection that nobody handles yet would be reported as an
  // error of its own.
  const late = expect(read).rejects.toThrow('读取超时 75s 相册=12.0MB 文件=-')
  await vi.advanceTimersByTimeAsync(75_000)
  await late
})

it('reads a picked file in a browser, and says what it can never read', async () => {
  vi.stubGlobal('fetch', async () => new Response('a picture'))
  const inBrowser = resolveReadLocalFileAdapters({})
  expect(textOf(await readLocalFileBytes(' blob:https://tavlo.test/1 ', inBrowser))).toBe('a picture')
  // The stubbed `fetch` would answer this path too, so the failure shows that a plain path is
  // refused in a browser.
  await expect(readLocalFileBytes('/album/1.png', inBrowser)).rejects.toThrow('当前环境无法读取本地视频，请换一条再试')
  await expect(readLocalFileBytes('  ', inBrowser)).rejects.toThrow('缺少本地文件路径')
})

// A path gets exactly three slashes after `file:`, whether it came with one or without the scheme.
// Other schemes and `_doc/` stay as they are.
it.each([
  ['file:/storage/a.mp4', 'file:///storage/a.mp4'],
  ['/storage/a.mp4', 'file:///storage/a.mp4'],
  ['content://media/1', 'content://media/1'],
  ['_doc/a.mp4', '_doc/a.mp4'],
])('takes %s as %s', (path, url) => expect(localFileUrl(path)).toBe(url))

it('tells sizes in megabytes', () => {
  // 12582912 / 1024 / 1024 = 12.0. A size that isn't given is shown as a dash.
  expect(formatPromoFileReadError('other', { pickedBytes: 12_582_912 })).toBe('读取视频失败 相册=12.0MB 缓冲=-')
})
