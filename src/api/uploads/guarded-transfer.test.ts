/*
 * Checks, with the global `fetch` stubbed, that a guarded request goes only to the service's own
 * origin and fails once the lane has been switched.
 */
import { expect, it, vi } from 'vitest'
import { createServiceRuntime } from '../service-runtime'
import { guardedRequest } from './guarded-transfer'

const settings = { LUMO_API_BASE_URL: 'https://service.test', REVIEW_API_ORIGIN: 'https://review.test' }

it('sends nothing to anybody but the app’s own service', async () => {
  const fetch = vi.fn(async () => new Response('{}'))
  vi.stubGlobal('fetch', fetch)
  const service = createServiceRuntime(settings, true)
  // The second address starts with the whole origin as text; only the slash required after the
  // origin gives it away.
  for (const url of ['https://elsewhere.test/api', 'https://service.test.evil.test/api']) {
    await expect(guardedRequest({ url }, service)).rejects.toThrow('consumer_origin_mismatch')
  }
  expect(fetch).not.toHaveBeenCalled()
  expect(await guardedRequest({ url: 'https://service.test/api' }, service)).toMatchObject({ status: 200 })
})

it.each([
  ['gives up what is under way', false],
  ['takes no answer that is there already', true],
])('%s when the app moves to another service', async (_what, isAnswered) => {
  const service = createServiceRuntime(settings, true)
  vi.stubGlobal(
    'fetch',
    (_url: string, { signal }: { signal: AbortSignal }) =>
      new Promise((resolve, reject) => {
        signal.addEventListener('abort', () => reject(new Error('aborted')))
        setTimeout(() => {
          // Resolving first makes the later reject a no-op, so only the closing scope check can
          // fail this request. In the other row nothing but the abort settles it.
          if (isAnswered) resolve(new Response('{}'))
          service.lanes?.switchLane('review')
        })
      }),
  )
  const sent = guardedRequest({ url: 'https://service.test/api' }, service)
  // That check throws from `finally`, so its error also replaces 'aborted'.
  await expect(sent).rejects.toThrow('consumer_service_changed')
})
