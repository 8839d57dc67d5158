/*
 * Checks sendHttp against stubs of the global fetch, with fake timers so that a time-out of
 * seconds passes at once. Each test sets its own stub before it sends.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sendHttp } from './http'

/** A server that never answers. */
const silence = (_url: string, { signal }: RequestInit): Promise<Response> =>
  new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('takes any status for an answer', async () => {
  vi.stubGlobal('fetch', async () => new Response('忙', { status: 503, headers: { 'retry-after': '3' } }))
  const { status, headers, bytes } = await sendHttp({ url: '/api' }).response
  expect([status, headers['retry-after'], new TextDecoder().decode(bytes)]).toEqual([503, '3', '忙'])
})

it('gives up at once when told to, and by itself when the time is over', async () => {
  vi.stubGlobal('fetch', silence)
  const aborted = sendHttp({ url: '/api' })
  // sendHttp has called fetch before it returns, so the stub already listens when the abort comes;
  // a listener added later would miss it.
  aborted.abort()
  await expect(aborted.response).rejects.toMatchObject({ name: 'AbortError' })

  // The expectation is attached before the clock moves, else the rejection would come with nothing
  // there to handle it.
  const late = expect(sendHttp({ url: '/api', timeoutMs: 8000 }).response).rejects.toThrow('Request timed out')
  await vi.advanceTimersByTimeAsync(8000)
  await late
})

it.each([
  ['nothing that is read', {}, 'no-store'],
  ['a picture, and ask whether it still holds', { mayBeKept: true }, 'no-cache'],
  ['an upload as its store says', { method: 'PUT' }, undefined],
])('lets browsers keep %s', async (_name, request, cache) => {
  const fetch = vi.fn(async (_url: string, _init: RequestInit) => new Response())
  vi.stubGlobal('fetch', fetch)
  await sendHttp({ url: '/api', ...request }).response
  expect(fetch.mock.calls[0]?.[1].cache).toBe(cache)
})
