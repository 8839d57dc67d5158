/*
 * Checks how recordings are copied into the outbox folder, found there again, read and deleted,
 * against a phone file system made of a map. The fake module is put on `window.tavloShell` before
 * each test, so the code under test takes its phone branch. The map shows what is left on the
 * phone, `copied` counts the real copies, and `canRename` makes the second half of a copy fail.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { NativeFileModule } from '@/platform/native-files'
import { readRecordingBytes } from '../../voice-recording-bytes'
import { copyRecordingToOutbox, deleteVoiceOutboxFile, resolveVoiceOutboxFile } from './voice-outbox-files'

const files = new Map<string, string>()
const copied: string[] = []
let canRename = true

/**
 * A path without content throws, as opening a file that isn't there does; callers use that to find
 * out whether a recording has been kept.
 */
const fileAt = (path: string) => {
  const content = files.get(path)
  if (content === undefined) throw Object.assign(new Error('not found'), { code: 14 })
  return {
    fullPath: path,
    localUrl: path,
    size: content.length,
    read: async () => `data:audio/wav;base64,${btoa(content)}`,
  }
}
const nativeFiles: NativeFileModule = {
  open: async (path) => fileAt(path),
  async copy(path, folder, name) {
    copied.push(path)
    files.set(`${folder}/${name}`, files.get(path) ?? '')
    return fileAt(`${folder}/${name}`)
  },
  async rename(path, name) {
    if (!canRename) throw new Error('disk full')
    // Only the last part of the path changes, so the file stays in its folder: `a/b.partial`
    // renamed to `c.wav` gives `a/c.wav`.
    const renamed = path.replace(/[^/]*$/, name)
    files.set(renamed, files.get(path) ?? '')
    files.delete(path)
    return fileAt(renamed)
  },
  remove: async (path) => void files.delete(path),
  toLocalUrl: () => '',
  toAbsolutePath: () => '',
}

beforeEach(() => {
  files.clear()
  files.set('/tmp/take', 'a voice')
  copied.length = 0
  canRename = true
  window.tavloShell = { ready: Promise.resolve(), modules: { nativeFiles } }
})
afterEach(() => void delete window.tavloShell)

// The kept name is a hash of filename and source path, so the second call finds the first file and
// copies nothing. Another filename for the same source gives another hash, and one without an
// extension ends in `.audio`.
it('keeps a recording once, under a name of its own, and reads it again', async () => {
  const path = await copyRecordingToOutbox('/tmp/take', 'ana-v1.wav')
  expect(path).toMatch(/^_doc\/lumo-voice-outbox\/[\da-f]{64}\.wav$/)
  expect(await copyRecordingToOutbox('/tmp/take', 'ana-v1.wav')).toBe(path)
  expect(copied).toHaveLength(1)
  expect(new TextDecoder().decode(await readRecordingBytes(path))).toBe('a voice')
  expect(await copyRecordingToOutbox('/tmp/take', 'without-extension')).toMatch(/\.audio$/)
})

// The copy writes a partial file, the rename throws, and the partial file is removed before the
// error is passed on. Resolving then gives null for `/tmp/take`, but keeps a path under `_doc/` as
// it is, because the app's own folder can hold the recording without a copy.
it('leaves nothing behind when the phone is full', async () => {
  canRename = false
  await expect(copyRecordingToOutbox('/tmp/take', 'ana-v1.wav')).rejects.toThrow('disk full')
  expect([...files.keys()]).toEqual(['/tmp/take'])
  expect(await resolveVoiceOutboxFile('/tmp/take', 'ana-v1.wav')).toBeNull()
  files.set('_doc/tmp-1/recorder/take.aac', 'a voice')
  const own = await resolveVoiceOutboxFile('_doc/tmp-1/recorder/take.aac', 'ana-v1.aac')
  expect(new TextDecoder().decode(await readRecordingBytes(own ?? ''))).toBe('a voice')
  await deleteVoiceOutboxFile(own ?? '')
  expect([...files.keys()]).toEqual(['/tmp/take'])
})

it('deletes recordings, and nothing else', async () => {
  const path = await copyRecordingToOutbox('/tmp/take', 'ana-v1.wav')
  await deleteVoiceOutboxFile(path)
  await deleteVoiceOutboxFile(path)
  expect([...files.keys()]).toEqual(['/tmp/take'])
  // The first three lie under the outbox folder, but what follows it is no plain file name: `..`,
  // a nested path and nothing at all. The last lies outside the app's folders, and this shell has
  // no `files` module that could list it as saved.
  for (const odd of [
    '_doc/lumo-voice-outbox/..',
    '_doc/lumo-voice-outbox/a/b',
    '_doc/lumo-voice-outbox/',
    '/tmp/take',
  ]) {
    await expect(deleteVoiceOutboxFile(odd)).rejects.toThrow('voice_cleanup_unavailable')
  }
})

// The second path begins with the outbox folder but climbs out of it through `..`, so it is copied
// like any foreign path, and the result is trimmed. A blob address is kept as it is, and a blank
// path gives null without a copy.
it.each([
  ['_doc/lumo-voice-outbox/1.wav', '_doc/lumo-voice-outbox/1.wav'],
  ['_doc/lumo-voice-outbox/../1.wav', 'copied'],
  ['blob:https://tavlo.test/1', 'blob:https://tavlo.test/1'],
  ['  ', null],
])('keeps %j as %j', async (path, kept) => {
  expect(await resolveVoiceOutboxFile(path, '1.wav', async () => ' copied ')).toBe(kept)
})

it('tells the log why a recording can not be read', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const lost = readRecordingBytes('_doc/lost.wav', { readFallback: async () => new Uint8Array() })
  await expect(lost).rejects.toThrow('voice_recording_read_failed')
  // The message lists each way of reading in the order tried, with its own reason. The fallback
  // did answer, but zero bytes count as a failure too.
  expect(log.mock.calls[0]?.[0]).toContain('data-url:not found | array-buffer:not found | fallback:empty')
})
