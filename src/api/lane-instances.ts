import { createListeners } from '@/lib/listeners'
import { createOwnedFetcher } from './owned-fetcher'
import { createRealmClients, type RealmClients, type RealmClientsOptions } from './realm-clients'
import type { RequestClient } from './request-client'
import type { Channel, RequestFetcher, SessionCoordination } from './request-types'
import type { ConsumerServiceScope, ServiceLane } from './service-lanes'
import { ACCOUNT_CLOSING, type SessionEvent, type SessionHolder } from './session-holder'
import type { SessionPersistence } from './session-persistence'

/** Keeps the tabs of one browser in step, also while somebody signs in or out. */
export interface CookieSessionCoordinator extends SessionCoordination {
  change<T>(action: () => Promise<T>, kind: 'login' | 'logout'): Promise<T>
  dispose(): void
}

/** Session and client of one sign-in. Nothing that started under it can reach into the next one. */
export interface LaneInstance extends RealmClients {
  readonly scope: ConsumerServiceScope
  readonly coordinator?: CookieSessionCoordinator
  /** From now on nobody but the coordinator hears of this session. */
  silence(): void
}

export interface LaneInstancesOptions {
  channel: Channel
  fetcher: RequestFetcher
  persistence: SessionPersistence
  nativeDevicePlatform?: () => string | undefined
  captureScope(): ConsumerServiceScope
  /** Moves the app to another lane, or throws. */
  selectLane(lane: ServiceLane): void
  createCoordinator?(origin: string, session: SessionHolder): CookieSessionCoordinator | undefined
  hasPendingClosure(client: RequestClient, refreshToken: string): Promise<boolean>
}

export interface LaneInstances {
  current(): LaneInstance
  isCurrent(instance: LaneInstance): boolean
  /** Throws "consumer_session_changed" when another instance, or another service, has taken over. */
  assertCurrent(instance: LaneInstance): void
  /**
   * Signs out without a word to the app and starts afresh. What is stored on the phone stays. With `notify` a browser's other
   * tabs hear of it.
   */
  replace(lane?: ServiceLane, notify?: boolean): void
  /** Signs out for good: listeners hear of it, and the stored token is cleared. */
  end(options?: { reason?: string; lane?: ServiceLane }): void
  /** Clients for a service that the app isn't on yet. They end with the instance. */
  createGuestClients(origin: string, owner: LaneInstance): RealmClients
  announce(event: SessionEvent): void
  subscribe(listener: (event: SessionEvent) => void): () => void
}

export function createLaneInstances(options: LaneInstancesOptions): LaneInstances {
  const { channel, persistence, captureScope, nativeDevicePlatform } = options
  const listeners = createListeners<[event: SessionEvent]>()
  const fetchesUnderWay = new Set<() => void>()
  let current = build()

  function build(): LaneInstance {
    const scope = captureScope()
    let coordinator: CookieSessionCoordinator | undefined
    const clients = createClients(scope.origin, () => instance, {
      coordinateConsumerSession: (session) => (coordinator = options.createCoordinator?.(scope.origin, session)),
      isAccountClosing: (refreshToken) => options.hasPendingClosure(instance.consumer, refreshToken),
      storeRefreshToken: (refreshToken, isWanted) =>
        persistence.renew({ lane: scope.lane, refreshToken }, () => isWanted() && isCurrent(instance)),
    })
    const silence = clients.consumerSession.subscribe((event) => {
      const hasEnded = event.type === 'session_invalidated' && event.reason !== ACCOUNT_CLOSING
      if (hasEnded) forgetStored(() => isCurrent(instance))
      listeners.tell(event)
    })
    const instance: LaneInstance = { ...clients, scope, coordinator, silence }
    return instance
  }

  function createClients(
    apiBaseUrl: string,
    owner: () => LaneInstance,
    hooks: Pick<RealmClientsOptions, 'coordinateConsumerSession' | 'storeRefreshToken' | 'isAccountClosing'> = {},
  ): RealmClients {
    const fetcher = createOwnedFetcher(options.fetcher, {
      assertCurrent: () => assertCurrent(owner()),
      fetchesUnderWay,
    })
    return createRealmClients({ apiBaseUrl, channel, fetcher, nativeDevicePlatform, ...hooks })
  }

  function isCurrent(instance: LaneInstance): boolean {
    try {
      return instance === current && instance.scope === captureScope()
    } catch {
      // The app is just moving to another service.
      return false
    }
  }

  function assertCurrent(instance: LaneInstance): void {
    if (!isCurrent(instance)) throw new Error('consumer_session_changed')
  }

  function replace(lane = current.scope.lane, notify = false): void {
    if (lane !== current.scope.lane) options.selectLane(lane)
    abortFetches()
    current.silence()
    current.consumerSession.clearSession({ notify })
    current.coordinator?.dispose()
    current = build()
  }

  function end({ reason = 'session_cleared', lane }: { reason?: string; lane?: ServiceLane } = {}): void {
    const wasSignedIn = Boolean(current.consumerSession.getAccessToken())
    replace(lane, wasSignedIn)
    forgetStored()
    // Only now, so that what the listeners start at once belongs to the new instance and isn't dropped with the old one.
    if (wasSignedIn) listeners.tell({ type: 'session_invalidated', realm: 'consumer', reason })
  }

  function abortFetches(): void {
    for (const abort of fetchesUnderWay) abort()
    fetchesUnderWay.clear()
  }

  function forgetStored(isWanted?: () => boolean): void {
    persistence.clear(isWanted).catch(() => undefined)
  }

  return {
    current: () => current,
    isCurrent,
    assertCurrent,
    replace,
    end,
    createGuestClients: (origin, owner) => createClients(origin, () => owner),
    announce: listeners.tell,
    subscribe: listeners.add,
  }
}
