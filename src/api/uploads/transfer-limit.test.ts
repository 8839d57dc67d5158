/*
 * Measures how long an upload may hang before it is given up. Three senders share one signature: a
 * recorded part, a cover and a whole upload session with a screenshot. The stubbed fetch never
 * answers; it notes when a request begins and when its signal aborts, and the difference is
 * compared with the seconds in the table.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { apiBaseUrl } from '../service-runtime'
import { guardedUploadFile } from './guarded-transfer'
import { uploadPart } from './upload-part'
import { runUploadSession } from './upload-session'

const part = { partNumber: 1, uploadUrl: 'https://storage.test/1', headers: {} }

afterEach(() => void vi.useRealTimers())

const sendRecording = (sizeBytes: number): Promise<unknown> => uploadPart({ ...part, bytes: new Uint8Array(sizeBytes) })

/**
 * The size is not used here because the cover is read through fetch, where the stub answers the
 * blob address with that many bytes.
 */
const sendCover = (_sizeBytes: number): Promise<unknown> =>
  guardedUploadFile({ url: `${apiBaseUrl()}/cover`, filePath: 'blob:cover', name: 'file' })

const sendScreenshot = (sizeBytes: number): Promise<unknown> =>
  runUploadSession({
    client: { request: async () => ({ data: { uploadSessionId: 's', state: 'uploading', parts: [part] } }) as never },
    readBytes: async () => new Uint8Array(sizeBytes),
  })({ purpose: 'ticket_screenshot', filePath: 'a.png', filename: 'a.png', mimeType: 'image/png' })

// The line is reckoned at 16 bytes per ms: 5,760,000 / 16 gives 360 s, 1,600,000 / 16 gives 100 s.
// A thousand bytes are lifted to the least of 60 s, and 10,000,000 bytes would take 625 s but are
// cut to 180 s for a picture.
it.each([
  ['a short recording', sendRecording, 1000, 60],
  ['three minutes of voice', sendRecording, 5_760_000, 360],
  ['a small cover', sendCover, 1000, 60],
  ['a cover', sendCover, 1_600_000, 100],
  ['a large cover', sendCover, 10_000_000, 180],
  ['a large screenshot', sendScreenshot, 10_000_000, 180],
])('gives %s the time that a slow line needs', async (_what, send, sizeBytes, seconds) => {
  vi.useFakeTimers()
  const begun: number[] = []
  const ended: number[] = []
  vi.stubGlobal('fetch', async (url: string, { signal }: RequestInit = {}) => {
    if (url.startsWith('blob:')) return new Response(new Uint8Array(sizeBytes))
    begun.push(Date.now())
    return new Promise((_resolve, reject) => {
      signal?.addEventListener('abort', () => {
        ended.push(Date.now())
        reject(signal.reason)
      })
    })
  })
  // The expectation is attached before the clock moves; otherwise the rejection would come while
  // nobody handles it.
  const sent = expect(send(sizeBytes)).rejects.toThrow(/timed out|超时/)
  await vi.waitFor(() => expect(begun).toHaveLength(1))
  // Longer than the largest limit in the table, 360 s, so each row has run out by then.
  await vi.advanceTimersByTimeAsync(400_000)
  await sent
  expect(Math.round((ended[0]! - begun[0]!) / 1000)).toBe(seconds)
})
