import { createListeners } from '@/lib/listeners'
import { endOnArrival } from '@/platform/arrival'
import { serverNowMs } from '@/platform/clock'

export type Realm = 'consumer' | 'admin'

export interface SessionRecord {
  /** Empty while a stored refresh token is being exchanged for a new session. */
  accessToken: string
  /** Only on the phone; in a browser a cookie carries it. */
  refreshToken?: string
  accessExpiresAt?: string
  refreshExpiresAt?: string
}

/** The reason when a session ends because its account is being closed. The refresh token stays: with it that can be called off. */
export const ACCOUNT_CLOSING = 'account_closing'

export type SessionEvent =
  | { type: 'session_updated'; realm: Realm }
  | { type: 'session_invalidated'; realm: Realm; reason: string }

/** What an operation holds on to, to learn whether the session it started under is still the present one. */
export interface SessionLease {
  /** A refreshed token keeps it current; every other change of session ends it. */
  isCurrent(): boolean
  /** Stores a refreshed session. False when the session was replaced, before or by those who heard of it. */
  commit(record: SessionRecord): boolean
}

export interface SessionHolder {
  readonly realm: Realm
  captureSession(): SessionLease
  getAccessToken(): string | undefined
  getAccessExpiresAt(): string | undefined
  getRefreshToken(): string | undefined
  /** The present session goes on with another refresh token. Nobody needs to hear of it. */
  setRefreshToken(refreshToken: string): void
  setSession(record: SessionRecord): void
  clearSession(options?: { notify?: boolean }): void
  emitInvalidated(reason: string): void
  /** Listeners run at once, in the order of subscription. Gives the call that ends the subscription. */
  subscribe(listener: (event: SessionEvent) => void): () => void
}

/** An access token with less time left might end on its way to the server. */
export const LEAST_TOKEN_MS = 5000

/** False where nobody has told when it ends. */
export const isTokenEnding = (session: SessionHolder, leastMs = LEAST_TOKEN_MS): boolean =>
  Date.parse(session.getAccessExpiresAt() ?? '') - serverNowMs() <= leastMs

export function createSessionHolder(realm: Realm, initial?: SessionRecord): SessionHolder {
  let current = initial && { ...initial }
  let generation = 0
  const listeners = createListeners<[event: SessionEvent]>()

  function replace(record: SessionRecord | undefined): void {
    generation += 1
    current = record && { ...record }
  }

  function tellInvalidated(reason: string): void {
    listeners.tell({ type: 'session_invalidated', realm, reason })
  }

  return {
    realm,
    captureSession() {
      const captured = generation
      const isCurrent = (): boolean => generation === captured
      return {
        isCurrent,
        commit(record) {
          if (!isCurrent()) return false
          // Otherwise a token that only looks over here would be renewed before each call.
          const accessExpiresAt = record.accessExpiresAt && endOnArrival(record.accessExpiresAt, LEAST_TOKEN_MS)
          current = { ...record, accessExpiresAt }
          listeners.tell({ type: 'session_updated', realm })
          return isCurrent()
        },
      }
    },
    getAccessToken: () => current?.accessToken,
    getAccessExpiresAt: () => current?.accessExpiresAt,
    getRefreshToken: () => current?.refreshToken,
    setRefreshToken(refreshToken) {
      if (current) current.refreshToken = refreshToken
    },
    setSession(record) {
      replace(record)
      listeners.tell({ type: 'session_updated', realm })
    },
    clearSession({ notify = true } = {}) {
      replace(undefined)
      if (notify) tellInvalidated('session_cleared')
    },
    emitInvalidated(reason) {
      // A guest reads on: it was the stored session of somebody else that has ended.
      if (current?.accessToken) replace(undefined)
      tellInvalidated(reason)
    },
    subscribe: listeners.add,
  }
}
