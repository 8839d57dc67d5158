/*
 * Checks the native port against a fake phone module, without a device or a network. `moduleWith`
 * builds a module that behaves well, and each test replaces the one function whose answer matters
 * to it. Some tests hand the port bad input and expect the module not to be called, others let the
 * module answer badly and expect a coded failure. The codes are compared literally, so renaming
 * one in the port breaks the tests here.
 */
import { expect, it, vi } from 'vitest'
import type { MediaUploadModule } from '@/platform/media-upload'
import type { RangeUpload } from './media-port'
import { createNativeMediaUploadPort, isUnsupportedPlatformError } from './native-port'

const all = { prepareLocalMedia: true, uploadFileRange: true, persistentStaging: true }
const none = { prepareLocalMedia: false, uploadFileRange: false, persistentStaging: false }
/**
 * Has the form of a SHA-256 digest, 64 hexadecimal characters, without being the hash of real
 * bytes.
 */
const sha256 = 'a'.repeat(64)

const moduleWith = (changes: Partial<MediaUploadModule> = {}): MediaUploadModule => ({
  getMediaUploadCapabilities: () => ({ platform: 'android', ...all }),
  // This undefined would be refused as a staging result, but no test here gets as far as reading
  // it.
  prepareLocalMedia: async () => undefined,
  inspectPreparedLocalMedia: async () => undefined,
  uploadPreparedRange: async () => ({ statusCode: 200, bytesSent: 4, sha256, etag: '"tag"' }),
  cancelNativeMediaTask: async () => undefined,
  deletePreparedLocalMedia: async () => undefined,
  ...changes,
})
/**
 * The length of 4 has to agree with the `bytesSent: 4` of the fake module, or the good upload
 * would be refused as well.
 */
const range: RangeUpload = {
  taskId: 't1',
  stagedFileId: 't1',
  offsetBytes: 0,
  lengthBytes: 4,
  timeoutMs: 1000,
  headers: {},
  uploadUrl: 'https://media.tavlo.test/part',
  onProgress: vi.fn(),
}

it.each([
  ['an iPhone that claims to stage', { platform: 'ios', ...all }, 'native_media_capabilities_invalid'],
  ['an Android phone that can do half of it', { platform: 'android', ...none }, 'native_media_capabilities_invalid'],
  ['an unknown system', { platform: 'tv', ...none }, 'native_media_capabilities_invalid'],
])('refuses %s', (_what, capabilities, code) => {
  // Capabilities are read while the port is being created, so this throws at once and there is no
  // promise to await.
  expect(() => createNativeMediaUploadPort(moduleWith({ getMediaUploadCapabilities: () => capabilities }))).toThrow(
    code,
  )
})

it('stages nothing on a phone that says it can not', async () => {
  const module = moduleWith({ getMediaUploadCapabilities: () => ({ platform: 'ios', ...none }) })
  // The media itself has to be valid, because id, address and filename are checked before the
  // capability and would fail with other codes.
  const media = { taskId: 't1', sourceUri: '/a.mp4', originalFilename: 'a.mp4', onProgress: vi.fn() }
  await expect(createNativeMediaUploadPort(module).prepareLocalMedia(media)).rejects.toThrow(
    'native_media_capability_missing',
  )
})

// Each row spoils one thing in the valid range. A `content-length` of 5, for example, contradicts
// its 4 bytes.
it.each<[string, Partial<RangeUpload>, string]>([
  ['one header twice', { headers: { 'Content-Type': 'a', 'content-type': 'b' } }, 'native_media_headers_invalid'],
  ['a host of its own', { headers: { Host: 'x' } }, 'native_media_headers_invalid'],
  ['a line break in a header', { headers: { a: 'b\nc: d' } }, 'native_media_headers_invalid'],
  ['another length', { headers: { 'content-length': '5' } }, 'native_media_headers_invalid'],
  ['no address on the web', { uploadUrl: 'file:///etc' }, 'upload_url_invalid'],
  ['a file outside', { stagedFileId: '../x' }, 'staged_file_id_invalid'],
])('asks the module for nothing with %s', async (_what, changes, code) => {
  const uploadPreparedRange = vi.fn()
  const port = createNativeMediaUploadPort(moduleWith({ uploadPreparedRange }))
  await expect(port.uploadPreparedRange({ ...range, ...changes })).rejects.toThrow(code)
  expect(uploadPreparedRange).not.toHaveBeenCalled()
})

// The 403 must survive as a status. 3 bytes are one short of the range, and a tag of two quotes is
// empty once they are taken off.
it.each([
  [{ statusCode: 403 }, { code: 'native_media_upload_rejected', status: 403 }],
  [{ bytesSent: 3 }, { code: 'native_media_upload_byte_count_invalid' }],
  [{ etag: '""' }, { code: 'native_media_upload_etag_invalid' }],
])('believes no answer with %o', async (changes, failure) => {
  const answer = { statusCode: 200, bytesSent: 4, sha256, etag: 'tag', ...changes }
  const port = createNativeMediaUploadPort(moduleWith({ uploadPreparedRange: async () => answer }))
  await expect(port.uploadPreparedRange(range)).rejects.toMatchObject(failure)
})

it('takes the quotes off a tag, and gives unknown failures a name', async () => {
  expect(await createNativeMediaUploadPort(moduleWith()).uploadPreparedRange(range)).toMatchObject({ etag: 'tag' })
  // 'E42' is no code that the port knows, so the general upload code takes its place while the
  // status 503 is kept.
  const uploadPreparedRange = () => Promise.reject(Object.assign(new Error('E42'), { status: 503 }))
  const failing = createNativeMediaUploadPort(moduleWith({ uploadPreparedRange }))
  await expect(failing.uploadPreparedRange(range)).rejects.toMatchObject({
    code: 'native_media_upload_failed',
    status: 503,
  })
  // Upper case and the hyphen must not matter: the text is compared as 'unsupported platform:
  // web'.
  expect(isUnsupportedPlatformError(new Error('Unsupported-Platform: web'))).toBe(true)
})
