/*
 * Decides for a request whether the cache may answer it, whether it outdates what is cached, and
 * whether its reply still counts on arrival. The gate describes the request, pass runs it and
 * judges the outcome, and forgetAround clears the production's entries around a change. Sign-in is
 * checked before sending and again after the reply or failure. The binding round and the newest
 * number per path are shared by all calls of one gate.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'
import { forgetProduction } from '../../promo-cache'
import type { PromoResponseCache } from '../../response-cache'
import type { PromoWorkbenchRequestGate } from './endpoints'
import { assetWorkbenchRouteTimeout } from './route-timeout'

interface GateOptions {
  creationId: string
  origin: string
  cache: PromoResponseCache
  /** Throws when somebody else is signed in by now. */
  check(): void
}

interface Order {
  path: string
  method: string
  isFresh: boolean
  isBindings: boolean
  isCacheable: boolean
  key: string
}

/**
 * These are POSTs that merely read. A POST missing from this list counts as a change and clears
 * the production's entries, apart from the prepare call.
 */
const CACHED_QUERIES = /\/(candidates\/query|candidates\/preview|results\/preview|preparation-snapshots\/query)$/
const UNCACHED_READS = /\/uses(\/|$)|\/selections\/|\/asset-confirmation-snapshots\/|\/generations\/|\/entry(\?|$)/
const REFRESHED_QUERIES = /\/(candidates|preparation-snapshots)\/query$/
const PICTURES = /\/media\/|\/(candidates|results)\/preview$/
const PREPARE = '/preparation-snapshots/prepare'
const PICTURES_FRESH_MS = 300_000

/**
 * Named AbortError so that callers can tell an outdated binding read from a real failure.
 */
function inactiveBindings(): Error {
  return Object.assign(new Error('inactive binding projection'), { name: 'AbortError' })
}

/** Every request about the assets of a production passes here: what is known is not asked again, what is late is dropped. */
export function createWorkbenchGate({ creationId, origin, cache, check }: GateOptions) {
  const root = `/api/v2/promo-creations/${creationId}`
  const bindingsPath = `${root}/asset-workbench?projection=bindings`
  /** Grows with every refresh of the screen: older bindings count no more. */
  let bindingRound = 0
  let sequence = 0
  const newest = new Map<string, number>()

  function describe(path: string, { method = 'GET', body, headers }: ApiRequestOptions): Order {
    const isBindings = method === 'GET' && path === bindingsPath
    const isCacheable = method === 'GET' ? !isBindings && !UNCACHED_READS.test(path) : CACHED_QUERIES.test(path)
    // The body is part of the key, so the same path with another query is another entry.
    const text = typeof body === 'string' ? body : ''
    const isFresh = headers?.['Cache-Control'] === 'no-cache'
    return { path, method, isFresh, isBindings, isCacheable, key: `${path}|${method}|${text}` }
  }

  function send({ path, method }: Order, options: ApiRequestOptions): Promise<ApiResponse> {
    const timeoutMs = options.timeoutMs ?? assetWorkbenchRouteTimeout(path, method, origin)
    return getConsumerApiClient().request(path, { ...options, ...(timeoutMs !== undefined && { timeoutMs }) })
  }

  function request(order: Order, options: ApiRequestOptions): Promise<ApiResponse> {
    const { path, key, isFresh, isCacheable } = order
    const ask = () => send(order, options)
    if (!isCacheable) return ask()
    // A fresh candidate or snapshot query takes readCurrent; other fresh requests pass the flag to
    // read.
    if (isFresh && REFRESHED_QUERIES.test(path)) return cache.readCurrent(key, ask)
    return cache.read(key, ask, isFresh, PICTURES.test(path) ? PICTURES_FRESH_MS : undefined)
  }

  async function forgetAround<T>({ path, method, isCacheable }: Order, ask: () => Promise<T>): Promise<T> {
    // Cached queries, reads and the prepare call leave the cache alone.
    if (isCacheable || method === 'GET' || path.endsWith(PREPARE)) return ask()
    forgetProduction(cache, creationId)
    // Cleared a second time because a read made during the change may have stored the older state.
    // This also happens on failure, when the change may still have reached the server.
    return ask().finally(() => forgetProduction(cache, creationId))
  }

  async function pass(order: Order, options: ApiRequestOptions, isNewest: () => boolean): Promise<ApiResponse> {
    const { path, isBindings, isCacheable, key } = order
    // Noted before the wait, so that a refresh in the meantime shows as a difference.
    const round = bindingRound
    const requireBindings = (): void => {
      if (isBindings && (round !== bindingRound || !isNewest())) throw inactiveBindings()
    }
    try {
      const response = await forgetAround(order, () => request(order, options))
      check()
      requireBindings()
      // The next look at the same candidates needs no request.
      if (path.endsWith(PREPARE)) cache.put(key.replace(PREPARE, '/preparation-snapshots/query'), response)
      return response
    } catch (error) {
      // Comes first, so that after a change of sign-in its error is thrown and the cache is not
      // cleared for an outdated refusal.
      check()
      const { status } = failureFacts(error)
      // A refusal empties the whole cache, but not when a newer call to the same path has already
      // taken over.
      if (!isCacheable && isNewest() && (status === 401 || status === 403)) cache.clear()
      requireBindings()
      throw error
    }
  }

  const gate: PromoWorkbenchRequestGate = async (path, options = {}) => {
    check()
    const order = describe(path, options)
    // Cached requests may share one reply, so they are not numbered against each other.
    if (order.isCacheable) return pass(order, options, () => true)
    const own = (sequence += 1)
    newest.set(path, own)
    const isNewest = (): boolean => newest.get(path) === own
    try {
      return await pass(order, options, isNewest)
    } finally {
      // An older call must not remove the number of a newer one. If call 2 deleted the entry of
      // call 3, call 3 would no longer count as newest and its bindings would be dropped.
      if (isNewest()) newest.delete(path)
    }
  }

  return { gate, root, startBindingRound: (): void => void (bindingRound += 1) }
}
