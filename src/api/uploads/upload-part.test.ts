/*
 * Checks uploadPart alone, with fetch replaced in each case: which replies count as stored, and
 * which error a caller sees for a slow line, a dead line and a cancelled upload. No timeout is
 * passed, so the limit follows from the single byte sent.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { uploadPart } from './upload-part'

const part = { uploadUrl: 'https://storage.test/1', headers: {}, bytes: new Uint8Array([1]) }

afterEach(() => void vi.useRealTimers())

// The quotes around an ETag are dropped. Without one, a 204 passes as "etag" if none is required,
// while a 200 fails if one is. A 403 fails even with an ETag.
it.each([
  [200, { etag: '"a1"' }, true, 'a1'],
  [204, {}, false, 'etag'],
  [200, {}, true, 'part_upload_rejected'],
  [403, { etag: '"a1"' }, false, 'part_upload_rejected'],
])('takes status %s with %j (ETag required: %s) as %s', async (status, headers, requireEtag, outcome) => {
  vi.stubGlobal('fetch', async () => new Response(null, { status, headers }))
  // The message of a failure takes the place of the etag, so one comparison serves both outcomes.
  const result = await uploadPart({ ...part, requireEtag }).catch((error: Error) => ({ etag: error.message }))
  expect(result.etag).toBe(outcome)
})

it('says when the network is too slow, and when there is none', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', () => new Promise(() => undefined))
  const late = expect(uploadPart(part)).rejects.toThrow('上传超时，请检查网络后重试')
  // One byte gets the least limit, 60,000 ms.
  await vi.advanceTimersByTimeAsync(60_000)
  await late
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await expect(uploadPart(part)).rejects.toThrow('part_upload_network')
})

it('sends nothing that was cancelled before', async () => {
  const fetch = vi.fn()
  vi.stubGlobal('fetch', fetch)
  const cancelled = uploadPart({ ...part, signal: AbortSignal.abort() })
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', message: 'upload_aborted' })
  expect(fetch).not.toHaveBeenCalled()
})
