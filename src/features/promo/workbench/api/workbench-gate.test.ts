/*
 * Runs the real endpoints, gate and response cache against a stubbed fetch, and checks which
 * requests go out and which late replies still count. openGate builds that chain and records each
 * request as a method and a path below asset-workbench. The last table tests the route timeouts on
 * their own, without a gate.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPromoResponseCache } from '../../response-cache'
import { createPromoAssetWorkbenchEndpoints } from './endpoints'
import { createWorkbenchGate } from './workbench-gate'
import { assetWorkbenchRouteTimeout } from './route-timeout'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function openGate() {
  const asked: string[] = []
  let respond = (path: string): Response | Promise<Response> => new Response(JSON.stringify({ path }))
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    // Cuts everything up to asset-workbench, so a full workspace read is recorded as 'GET ' with
    // nothing after it.
    const path = address.replace(/^.*asset-workbench/, '')
    asked.push(`${init.method} ${path}`)
    return respond(path)
  })
  const cache = createPromoResponseCache(() => true)
  const { gate, startBindingRound } = createWorkbenchGate({ creationId: 'one', origin: '', cache, check: vi.fn() })
  // The answer is looked up when a request arrives, so changing it leaves requests already waiting
  // as they were.
  const answer = (next: typeof respond): void => void (respond = next)
  return { asked, cache, startBindingRound, answer, api: createPromoAssetWorkbenchEndpoints(gate, 'one') }
}

it('asks again after every change, but not for pictures', async () => {
  const { api, asked, cache } = openGate()
  // This key has a bar straight after the production's root, the shape also used for prepared
  // displays. It has to survive the change below.
  cache.put('/api/v2/promo-creations/one|picture', { url: 'data:image/webp;base64,AAAA' })
  await Promise.all([api.workspace(), api.workspace()])
  await api.prepareSnapshot([])
  await api.preparationSnapshot([])
  // Two simultaneous workspace reads made one request, and the snapshot query made none because
  // the prepare reply was stored for it.
  expect(asked).toEqual(['GET ', 'POST /preparation-snapshots/prepare'])
  await api.generate({})
  await api.workspace()
  expect(asked.slice(2)).toEqual(['POST /generations', 'GET '])
  expect(cache.peek('/api/v2/promo-creations/one|picture')).not.toBeNull()
})

it('trusts nothing that was read while something was being changed', async () => {
  const { api, answer } = openGate()
  const late: ((reply: Response) => void)[] = []
  answer(() => new Promise((resolve) => late.push(resolve)))
  const [change, early] = [api.generate({}), api.workspace()]
  // Lets both requests reach fetch, so that late[0] belongs to the change and late[1] to the read.
  await vi.advanceTimersByTimeAsync(0)
  late[0]?.(new Response('{}'))
  await change
  answer(() => new Response('{"isNew":true}'))
  const next = api.workspace(true)
  late[1]?.(new Response('{}'))
  // The early caller still gets its old reply, but that reply arrived after the change and must
  // not replace the newer one in the cache.
  expect([await early, await next, await api.workspace()]).toEqual([{}, { isNew: true }, { isNew: true }])
})

it('drops bindings that belong to an earlier screen', async () => {
  const { api, startBindingRound } = openGate()
  const late = api.workspace(true, 'bindings')
  startBindingRound()
  await expect(late).rejects.toMatchObject({ name: 'AbortError' })
  // Same round, same path: the second call takes over as the newest, so the first is dropped
  // although the screen has not changed.
  const [older, newer] = [api.workspace(true, 'bindings'), api.workspace(true, 'bindings')]
  await expect(older).rejects.toMatchObject({ name: 'AbortError' })
  expect(await newer).toEqual({ path: '?projection=bindings' })
})

it('finds a cover on servers that have no address for it', async () => {
  const { api, asked, answer } = openGate()
  const refuse = (code: string) => (path: string) =>
    path.includes('/media/')
      ? new Response(JSON.stringify({ error: { code, message: code } }), { status: 404 })
      : new Response('{}')
  const result = { operation_key: 'op', candidate_set_ref: 'set', candidate_key: 'first' }
  answer(refuse('route_not_found'))
  expect(await api.resultCover('umbrella', result, 'medium')).toEqual({})
  expect(asked.at(-1)).toBe('POST /results/preview')
  // Now the server knows the route but not the picture, so the fallback must stay out of it.
  // Another media version gives the request a key of its own.
  answer(refuse('promo_workbench_not_found'))
  await expect(api.resultCover('umbrella', result, 'other')).rejects.toMatchObject({ status: 404 })
})

it.each([
  ['/uses/key', 'GET', 'https://api.tavlo.example', 10_000],
  ['', 'GET', 'https://api.tavlo.example', undefined],
  ['?projection=bindings', 'GET', 'https://Test.tavlo.example/', 120_000],
  ['/use-views/view/media/main', 'GET', 'https://test.tavlo.example:8443', 120_000],
  ['/candidates/query', 'POST', 'https://test.tavlo.example', 120_000],
  ['/person-uses/key', 'GET', 'https://test.tavlo.example', undefined],
  ['/generations', 'POST', 'https://test.tavlo.example', undefined],
])('gives "%s" %s at %s its time', (route, method, origin, timeoutMs) => {
  const path = `/api/v2/promo-creations/one/asset-workbench${route}`
  expect(assetWorkbenchRouteTimeout(path, method, origin, 'https://test.tavlo.example')).toBe(timeoutMs)
})
