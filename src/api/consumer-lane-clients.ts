import type { ApiRequestOptions, ApiResponse, RequestClient } from './request-client'
import { createLaneInstances, type LaneInstance, type LaneInstancesOptions } from './lane-instances'
import type { ServiceLane } from './service-lanes'
import type { SessionHolder, SessionLease, SessionRecord } from './session-holder'
import { createSessionRestore, type SessionRestoreState } from './session-restore'

/** The one consumer session. It stays the same object while users, tokens and services change behind it. */
export type ConsumerSession = SessionHolder

/** One attempt to sign in, tied to the session that was there when it began. */
export interface SignInHandle {
  readonly origin: string
  assertCurrent(): void
  request(path: string, options?: ApiRequestOptions): Promise<ApiResponse>
  /** Makes the record the app's session: its refresh token is stored first. */
  commit(record: SessionRecord): Promise<SessionLease>
}

export interface ConsumerLaneClients {
  readonly session: ConsumerSession
  readonly client: RequestClient
  /** Signing in and out runs inside this, so that a browser's other tabs keep out of the way. */
  withCookieSessionChange<T>(action: () => Promise<T>, kind?: 'login' | 'logout'): Promise<T>
  /** `check` throws when the attempt has been overtaken. */
  capture(check?: () => void, lane?: ServiceLane): SignInHandle
  select(lane: ServiceLane): Promise<void>
  clearPersisted(): Promise<void>
  readStoredRefreshToken(): Promise<string | null>
  restoreSession(): Promise<SessionRestoreState>
}

export interface ConsumerLaneClientsOptions extends LaneInstancesOptions {
  originForLane(lane: ServiceLane): string
}

export function createConsumerLaneClients(options: ConsumerLaneClientsOptions): ConsumerLaneClients {
  const { persistence } = options
  const instances = createLaneInstances(options)
  const session = createSessionFacade()

  function createSessionFacade(): ConsumerSession {
    const held = (): SessionHolder => instances.current().consumerSession
    return {
      realm: 'consumer',
      captureSession() {
        const owner = instances.current()
        const lease = owner.consumerSession.captureSession()
        const isCurrent = (): boolean => instances.isCurrent(owner) && lease.isCurrent()
        return { isCurrent, commit: (record) => isCurrent() && lease.commit(record) }
      },
      getAccessToken: () => held().getAccessToken(),
      getAccessExpiresAt: () => held().getAccessExpiresAt(),
      getRefreshToken: () => held().getRefreshToken(),
      setRefreshToken: (refreshToken) => held().setRefreshToken(refreshToken),
      setSession: (record) => held().setSession(record),
      // Also the quiet end of a session ends it in the whole browser, whose other tabs would give this one its old token back.
      clearSession: ({ notify = true } = {}) => (notify ? instances.end() : instances.replace(undefined, true)),
      emitInvalidated: (reason) => instances.end({ reason }),
      subscribe: instances.subscribe,
    }
  }

  async function runOwned<T>(operation: (client: RequestClient) => Promise<T>): Promise<T> {
    const owner = instances.current()
    try {
      return await operation(owner.consumer)
    } finally {
      // Also a failure is told as what it is: the end of the session that it belonged to.
      instances.assertCurrent(owner)
    }
  }

  function capture(check: () => void = () => undefined, lane?: ServiceLane): SignInHandle {
    const owner = instances.current()
    const targetLane = lane ?? owner.scope.lane
    const isSameLane = targetLane === owner.scope.lane
    const origin = isSameLane ? owner.scope.origin : options.originForLane(targetLane)
    const { consumer } = isSameLane ? owner : instances.createGuestClients(origin, owner)
    const assertCurrent = (): void => {
      instances.assertCurrent(owner)
      check()
    }
    return {
      origin,
      assertCurrent,
      async request(path, requestOptions) {
        assertCurrent()
        const response = await consumer.request(path, requestOptions)
        assertCurrent()
        return response
      },
      async commit(record) {
        await persistence.save(record, targetLane, assertCurrent)
        assertCurrent()
        const wasSignedIn = Boolean(owner.consumerSession.getAccessToken())
        instances.replace(targetLane)
        if (wasSignedIn) {
          instances.announce({ type: 'session_invalidated', realm: 'consumer', reason: 'account_changed' })
        }
        session.setSession(record)
        return session.captureSession()
      },
    }
  }

  async function readStored(): Promise<{ owner: LaneInstance; refreshToken: string } | undefined> {
    const reader = instances.current()
    const assertCurrent = (): void => instances.assertCurrent(reader)
    const stored = await persistence.read(assertCurrent)
    assertCurrent()
    if (!stored) return undefined
    if (stored.lane !== reader.scope.lane) instances.replace(stored.lane)
    return { owner: instances.current(), refreshToken: stored.refreshToken }
  }

  return {
    session,
    client: {
      realm: 'consumer',
      request: (path, requestOptions) => runOwned((client) => client.request(path, requestOptions)),
      refreshSession: (signal) => runOwned((client) => client.refreshSession(signal)),
    },
    withCookieSessionChange(action, kind = 'login') {
      const { coordinator } = instances.current()
      return coordinator ? coordinator.change(action, kind) : action()
    },
    capture,
    async select(lane) {
      if (lane !== instances.current().scope.lane) instances.end({ lane })
      await persistence.settled()
    },
    clearPersisted: () => persistence.clear(),
    readStoredRefreshToken: async () => (await readStored())?.refreshToken ?? null,
    restoreSession: createSessionRestore({
      channel: options.channel,
      instances,
      readStored,
      clearStored: persistence.clear,
      hasPendingClosure: options.hasPendingClosure,
    }),
  }
}
