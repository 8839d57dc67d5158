/*
 * Runs recording uploads against a simulated phone and counts the PUT requests it sends. Most
 * tests go through `resumeRecordingUpload` with a file made by `recordTake`; the last drives an
 * upload session directly, to feed it a recording that is still growing.
 */
import { expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { storage } from '@/platform/storage'
import { eventually, openVoicePhone, recordTone } from '../../../../tests/support/voice-phone'
import { resumeRecordingUpload } from './recording-upload-runtime'
import { createRecordingUploadSession } from './voice/upload/recording-upload-session'

const filePath = '_doc/take.wav'

async function recordTake(seconds = 10) {
  vi.spyOn(console, 'info').mockReturnValue()
  const phone = await openVoicePhone()
  phone.files.set(filePath, recordTone(seconds))
  // The default is worked out at each call, so an upload counts as stopped just now unless a test
  // passes an earlier time.
  const upload = (stoppedAt = Date.now()) =>
    resumeRecordingUpload({
      owner: 'ana',
      recordingId: 'v1',
      filePath,
      stoppedAt,
      client: getConsumerApiClient(),
      isActive: () => true,
    })
  const puts = () => phone.sent.filter((request) => request.startsWith('PUT')).length
  return { ...phone, upload, puts }
}

it('uploads a recording in parts, once for everybody who asks', async () => {
  const { upload, puts } = await recordTake()
  // The second call comes before the first has settled, so both get one promise: three PUTs, not
  // six.
  const [first, second] = await Promise.all([upload(), upload()])
  expect(first).toBe(second)
  expect(puts()).toBe(3)
  expect(storage.keys().filter((key) => key.startsWith('lumo.recordingUploadRetry'))).toEqual([])
})

it('sends no part twice whose answer was lost', async () => {
  const { upload, puts, call } = await recordTake()
  vi.spyOn(Math, 'random').mockReturnValue(0)
  await call('POST', '/dev/faults', { path: '/media/uploads/*', does: 'drop-answer', times: 1 })
  expect(await upload()).toBeTruthy()
  expect(puts()).toBe(3)
})

// Each row gives a name, a preparation, how long ago the recording stopped, and the error. 61,000
// ms is one second over the minute allowed. Three stored attempts count as used up, while four are
// refused with a different error.
it.each<[string, () => void, number, string]>([
  [
    'was tried often enough',
    () => storage.set('lumo.recordingUploadRetry.v1:ana:v1', { begin: { attempts: 3, startedAt: Date.now() } }),
    0,
    'recording_upload_retry_exhausted',
  ],
  ['ended long ago', () => undefined, 61_000, 'recording_upload_retry_exhausted'],
  [
    'has lost count',
    () => storage.set('lumo.recordingUploadRetry.v1:ana:v1', { begin: { attempts: 4, startedAt: 1 } }),
    0,
    'voice_checkpoint_not_persisted',
  ],
])('sends nothing of an upload that %s', async (_name, prepare, agoMs, message) => {
  const { upload, sent } = await recordTake()
  prepare()
  // Counted after the setup, so that only requests made by the upload itself can change the
  // number.
  const before = sent.length
  await expect(upload(Date.now() - agoMs)).rejects.toThrow(message)
  expect(sent.length).toBe(before)
})

it('follows a recording while it grows, but for its first part and its end', async () => {
  const { puts, files } = await recordTake(12.3)
  const file = files.get(filePath) ?? new Uint8Array()
  const upload = createRecordingUploadSession({
    recordingId: 'v2',
    client: getConsumerApiClient(),
    sleep: async () => undefined,
    readRange: (_path, offset, length) => file.subarray(offset, offset + length),
    putPart: async ({ uploadUrl, headers, bytes }) => {
      const response = await fetch(uploadUrl, { method: 'PUT', headers, body: new Uint8Array(bytes) })
      return { etag: response.headers.get('etag')?.replaceAll('"', '') ?? '' }
    },
  })
  upload.update({ filePath, pcmBytes: 300_000, stopped: false })
  await eventually(() => expect(puts()).toBe(1))
  // Finishing too early rejects but leaves the session usable: the same one is updated and
  // finished below. One PUT went out during the recording, the other three follow its end.
  await expect(upload.finish()).rejects.toThrow('voice_upload_not_finalized')
  const { sha256Hex } = await import('@/lib/sha256')
  upload.update({ filePath, pcmBytes: file.length - 44, stopped: true, fileSha256: sha256Hex(file) })
  expect(await upload.finish()).toBeTruthy()
  expect(puts()).toBe(4)
})
