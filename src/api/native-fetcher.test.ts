/*
 * Checks that an abort reaches the platform call, whether it comes before or after the start, and
 * that reply headers can be looked up in any letter case.
 */
import { expect, it, vi } from 'vitest'
import { createNativeFetcher } from './native-fetcher'

const request = { method: 'GET', headers: {}, credentials: 'omit' as const }

it('gives up the call with its signal', async () => {
  // Acts as the real `fetch` does: it rejects at once under an aborted signal, and otherwise stays
  // pending until the abort.
  vi.stubGlobal('fetch', (_url: string, { signal }: RequestInit) => {
    if (signal?.aborted) return Promise.reject(signal.reason as Error)
    return new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)))
  })
  for (const isEarly of [true, false]) {
    const caller = new AbortController()
    if (isEarly) caller.abort()
    const reply = createNativeFetcher()('https://api.test', { ...request, signal: caller.signal })
    // Ends the late case. In the early one the signal has already aborted, and this changes
    // nothing.
    caller.abort()
    await expect(reply).rejects.toMatchObject({ name: 'AbortError' })
  }
})

it('finds headers whatever their letter case', async () => {
  const response = Promise.resolve({ status: 204, headers: { 'Retry-After': '3' }, bytes: new Uint8Array() })
  const fetcher = createNativeFetcher(() => ({ response, abort: () => undefined }))
  const { headers } = await fetcher('https://api.test', { ...request, signal: new AbortController().signal })
  expect(headers.get('retry-AFTER')).toBe('3')
  expect(headers.get('etag')).toBeNull()
})
