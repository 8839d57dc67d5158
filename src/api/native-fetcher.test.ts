import { expect, it, vi } from 'vitest'
import { createNativeFetcher } from './native-fetcher'

const request = { method: 'GET', headers: {}, credentials: 'omit' as const }

it('answers an abort at once, though the platform never does', async () => {
  const abort = vi.fn()
  const caller = new AbortController()
  const fetcher = createNativeFetcher(() => ({ response: new Promise(() => undefined), abort }))
  const reply = fetcher('https://api.test', { ...request, signal: caller.signal })
  caller.abort()
  await expect(reply).rejects.toMatchObject({ name: 'AbortError' })
  expect(abort).toHaveBeenCalledOnce()
})

it('finds headers whatever their letter case', async () => {
  const response = Promise.resolve({ status: 204, headers: { 'Retry-After': '3' }, bytes: new Uint8Array() })
  const fetcher = createNativeFetcher(() => ({ response, abort: () => undefined }))
  const { headers } = await fetcher('https://api.test', { ...request, signal: new AbortController().signal })
  expect(headers.get('retry-AFTER')).toBe('3')
  expect(headers.get('etag')).toBeNull()
})
