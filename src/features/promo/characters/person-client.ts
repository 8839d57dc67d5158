/*
 * Builds the requests about persons for one production and keeps what must outlast them. Each
 * request passes through `send`, which checks the session before and after waiting, and its answer
 * is decoded unless it is a picture. `readDisplay` puts a cache around such reads and ties persons
 * to a round that `beginReadRound` ends. The pending operation and the archived ones lie in
 * storage under keys taken from the owner's lease. After `dispose`, or once the owner or service
 * has changed, `check` throws.
 */
import { isAccessRefused } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { renewEndingToken } from '@/api/renew-ending-token'
import { withQuery } from '@/lib/query'
import { createUuid } from '@/platform/random'
import { storage } from '@/platform/storage'
import { forgetProduction, getPromoCache } from '../promo-cache'
import { capturePromoLease } from '../promo-lease'
import type { PromoRenditionOrder } from '../workbench/api/endpoints'
import { assetWorkbenchRouteTimeout } from '../workbench/api/route-timeout'
import { PromoWorkbenchError } from '../workbench/workbench-error'
import { inactiveRead } from './inactive-read'
import type {
  PendingPersonOperation,
  PersonGenerationRequest,
  PersonGenerationStart,
  PersonPreparationRequest,
  PersonUseRequest,
  PersonUseViewRequest,
  ReadKey,
} from './person-operations'
import {
  decodePerson,
  decodePersonPage,
  decodePersonPreparation,
  decodePersonUse,
  decodePersonUses,
  decodePersonUseView,
} from './person-records'
import { encodePersonRef } from './person-reference'

export type PersonWorkbenchClient = ReturnType<typeof createPersonWorkbenchClient>

const KEPT_READS: ReadonlySet<string> = new Set(['person', 'person-image', 'view-image', 'generation-image'])
/** The server asks for the session again while it works on these. */
const LONG_WRITES = /\/(person-use-views|person-uses)$/
/**
 * A token with 100 s left is renewed before a long write, one with 300 s is not.
 */
const TOKEN_MUST_LAST_MS = 120_000

/** The persons of one production, for as long as its owner stays signed in. */
export function createPersonWorkbenchClient(creationId: string, ownerId: string) {
  const lease = capturePromoLease(ownerId)
  const cache = getPromoCache(ownerId)
  const root = `/api/v2/promo-creations/${creationId}`
  const pendingKey = lease.storageKey('lumo-promo-person-v1', creationId)
  const archiveKey = `${pendingKey}:journal`
  let isAlive = true
  /** Grows whenever what is shown of the persons has become old. */
  let readRound = 0

  // Belongs after every await as well as before a request: the session may have ended in between,
  // and an answer for the former owner must not be used. The service is compared first, so a
  // switch of service gets its own message.
  function check(): void {
    if (!lease.isSameService()) throw new PromoWorkbenchError('当前服务已切换，请重新进入', 'forbidden')
    if (!isAlive || !lease.isSameOwner()) throw new PromoWorkbenchError('登录状态已变化，请重新进入', 'forbidden')
  }
  function checkRound(round: number): void {
    check()
    if (round !== readRound) throw inactiveRead()
  }

  // A body makes it a POST, which is why `recover` passes an empty object; without one it is a
  // GET.
  async function send(route: string, body?: object): Promise<unknown> {
    check()
    const round = readRound
    const method = body ? 'POST' : 'GET'
    const path = basePath() + route
    const timeoutMs = assetWorkbenchRouteTimeout(path, method, lease.scope.origin)
    // Forgotten before the write and again in `finally`, since a read that runs meanwhile could
    // put the old state back. That holds for a failed write too, as it may still have reached the
    // server.
    if (body) forgetProduction(cache, creationId)
    try {
      // The pattern ends with the route, so `/person-uses` matches but
      // `/person-uses/<key>/recover` doesn't. Renewing takes time, hence the second check before
      // the request.
      if (body && LONG_WRITES.test(path)) {
        await renewEndingToken(TOKEN_MUST_LAST_MS)
        check()
      }
      const { data } = await getConsumerApiClient().request(path, {
        method,
        auth: 'session',
        responseMode: 'raw',
        ...(body && { body: JSON.stringify(body) }),
        ...(timeoutMs !== undefined && { timeoutMs }),
      })
      check()
      return data
    } catch (failure) {
      check()
      // A refused write always counts. A refused read counts only if its round is still the
      // current one; a late refusal from an older round leaves the cache alone.
      const isOfNow = body !== undefined || round === readRound
      if (isOfNow && isAccessRefused(failure)) cache.clear()
      throw failure
    } finally {
      if (body) forgetProduction(cache, creationId)
    }
  }

  const basePath = (): string => `/api/v2/promo-creations/${encodePersonRef(creationId)}/asset-workbench`
  const mediaRoute = (owner: string, periodId: string, mediaRef: string, rendition?: PromoRenditionOrder): string =>
    withQuery(`${owner}/media/${encodePersonRef(periodId)}/${encodePersonRef(mediaRef)}`, { rendition })

  const api = {
    /** Older servers don't know it, and answer 404. */
    entry: async (generationCursor?: string) =>
      decodePersonUses(
        await send(
          generationCursor ? `/person-entry?after_generation=${encodePersonRef(generationCursor)}` : '/person-entry',
        ),
      ),
    persons: async (query: { limit: number; cursor?: string }) =>
      decodePersonPage(await send(withQuery('/persons', query))),
    person: async (personId: string) => decodePerson(await send(`/persons/${encodePersonRef(personId)}`)),
    /** The path that a person names for its cover must be the very one that is about to be asked. */
    async personImage(
      ...[personId, periodId, mediaRef, rendition, displayPath]: [
        personId: string,
        periodId: string,
        mediaRef: string,
        rendition?: PromoRenditionOrder,
        displayPath?: string,
      ]
    ): Promise<unknown> {
      const route = mediaRoute(`/persons/${encodePersonRef(personId)}`, periodId, mediaRef, rendition)
      // Without a path there is nothing to compare. With one, only a thumbnail passes, and the
      // path must equal the built one including its query.
      const isNamed = displayPath === undefined || (rendition === 'thumbnail' && displayPath === basePath() + route)
      if (!isNamed) throw new TypeError('invalid person image address')
      return send(route)
    },

    prepare: async (body: PersonPreparationRequest) =>
      decodePersonPreparation(await send('/person-preparations', body)),
    /** Found by its own name, by the key it was made under, or by a view of it. */
    preparation: async (ref: string) =>
      decodePersonPreparation(await send(`/person-preparations/${encodePersonRef(ref)}`)),
    generate: async (preparationRef: string, body: PersonGenerationRequest) =>
      decodePersonUse(await send(`/person-preparations/${encodePersonRef(preparationRef)}/generate`, body)),
    startGeneration: async (body: PersonGenerationStart) => decodePersonUse(await send('/person-generations', body)),

    prepareView: async (body: PersonUseViewRequest) => decodePersonUseView(await send('/person-use-views', body)),
    view: async (viewRef: string) => decodePersonUseView(await send(`/person-use-views/${encodePersonRef(viewRef)}`)),
    viewImage: async (
      viewRef: string,
      periodId: string,
      mediaRef: string,
      rendition?: PromoRenditionOrder,
    ): Promise<unknown> =>
      send(mediaRoute(`/person-use-views/${encodePersonRef(viewRef)}`, periodId, mediaRef, rendition)),

    confirm: async (body: PersonUseRequest) => decodePersonUse(await send('/person-uses', body)),
    use: async (operationKey: string) => decodePersonUse(await send(`/person-uses/${encodePersonRef(operationKey)}`)),
    uses: async ({ activeOnly = false } = {}) =>
      decodePersonUses(await send(activeOnly ? '/person-uses?active_only=true' : '/person-uses')),
    recover: async (operationKey: string) =>
      decodePersonUse(await send(`/person-uses/${encodePersonRef(operationKey)}/recover`, {})),
  }

  /** Persons age with the round in which they were read; a picture of a given version stays what it is. */
  async function readDisplay<T>(key: ReadKey, load: () => Promise<T>, isForced = false): Promise<T> {
    check()
    // Other kinds are loaded each time, and are neither cached nor bound to a round.
    if (!KEPT_READS.has(key[0])) return load()
    const round = readRound
    const checkRead = (): void => (key[0] === 'person' ? checkRound(round) : check())
    // The production is part of the key because the cache belongs to the owner, whose productions
    // would otherwise share entries.
    const cacheKey = `${root}|person-display|${JSON.stringify(key)}`

    async function loadCurrent(): Promise<{ url: T } | { value: T }> {
      try {
        const value = await load()
        checkRead()
        // Wrapped by type, so that `'url' in kept` below can tell a picture from a person,
        // whatever fields the person has.
        return typeof value === 'string' ? { url: value } : { value }
      } catch (failure) {
        // Stricter than after success: a picture that arrives late is kept, but any failure from
        // an older round becomes an inactive read, so nobody is told of it as a current one.
        checkRound(round)
        throw failure
      }
    }
    // A forced read skips only this look into the cache; it still goes through `readCurrent`.
    const known = isForced ? null : cache.peek<{ url: T } | { value: T }>(cacheKey)
    const kept = known ?? (await cache.readCurrent(cacheKey, loadCurrent))
    // Checked again for the caller, because an entry found in the cache has not passed through
    // `loadCurrent`, and the round may have moved on during the wait.
    checkRead()
    return 'url' in kept ? kept.url : kept.value
  }

  const readArchives = (): unknown[] => {
    check()
    const stored = storage.get(archiveKey)
    // Anything stored that isn't a list counts as no archive.
    return Array.isArray(stored) ? stored : []
  }

  return {
    api,
    key: createUuid,
    check,
    beginReadRound: (): void => void (readRound += 1),
    readDisplay,

    restore(): unknown {
      check()
      return storage.get(pendingKey) ?? null
    },
    remember(operation: PendingPersonOperation | null): void {
      check()
      if (operation) storage.set(pendingKey, operation)
      else storage.remove(pendingKey)
    },
    restoreArchives: readArchives,
    archive(operation: PendingPersonOperation): void {
      // The same kind with the same operation key is the same operation. Archiving A again when A
      // and B are stored gives B, A: no duplicate, and the latest at the end. Broken entries such
      // as null count as others and stay.
      const isOther = (stored: unknown): boolean => {
        const { kind, body } = (stored ?? {}) as { kind?: unknown; body?: { operation_key?: unknown } }
        return kind !== operation.kind || body?.operation_key !== operation.body.operation_key
      }
      storage.set(archiveKey, [...readArchives().filter(isOther), operation])
    },
    // Stops no running request, but its answer then fails at the next `check`.
    dispose: (): void => void (isAlive = false),
  }
}
