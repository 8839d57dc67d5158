import type { RefreshTokenStore } from './refresh-token-store'
import type { Channel } from './request-types'
import { createSerialQueue } from './serial-queue'
import type { ServiceLane } from './service-lanes'
import type { SessionRecord } from './session-holder'
import { decodeStoredSession, encodeStoredSession, type StoredSession } from './stored-session'

export interface SessionPersistence {
  /** Stores the refresh token of a sign-in. `assertWanted` throws as soon as it isn't wanted any more: then nothing stays stored. */
  save(record: SessionRecord, lane: ServiceLane, assertWanted: () => void): Promise<void>
  /** Stores the next refresh token of a session. If that ends meanwhile, the store is cleared in a later turn, or meant to keep it. */
  renew(session: StoredSession, isWanted: () => boolean): Promise<void>
  /** Gives nothing when nothing, or nothing readable, is stored. */
  read(assertWanted: () => void): Promise<StoredSession | undefined>
  /** With `isWanted`, only if it still says so when the turn comes: a newer sign-in may have stored its token. */
  clear(isWanted?: () => boolean): Promise<void>
  /** Settles when everything asked for so far is done. */
  settled(): Promise<void>
}

export interface SessionPersistenceOptions {
  channel: Channel
  store: RefreshTokenStore
  /** With it, a session that can't be stored lives on in memory; without it, it is refused. */
  onSaveFailure?: () => void
}

/** Keeps what is written, read and deleted for one session after another in the order in which it was asked for. */
export function createSessionPersistence(options: SessionPersistenceOptions): SessionPersistence {
  const { channel, store, onSaveFailure } = options
  const inTurn = createSerialQueue()

  const clearQuietly = (): Promise<void> => store.clear().catch(() => undefined)

  async function write(session: StoredSession, isWanted: () => boolean): Promise<void> {
    const outcome = await store.writeRefreshToken(encodeStoredSession(session), isWanted)
    if (!outcome.ok) throw new Error(outcome.reasonCode)
  }

  async function begin(session: StoredSession, assertWanted: () => void): Promise<void> {
    try {
      await write(session, () => holds(assertWanted))
    } catch (error) {
      assertWanted()
      if (!onSaveFailure) throw error
      onSaveFailure()
    }
    try {
      assertWanted()
    } catch (error) {
      // Still in this write's turn: a moment later the store may hold the token of a newer sign-in.
      await clearQuietly()
      throw error
    }
  }

  return {
    async save({ refreshToken }, lane, assertWanted) {
      assertWanted()
      if (channel === 'web') return
      if (!refreshToken) throw new Error('refresh_token_missing_from_rotation')
      await inTurn(() => begin({ lane, refreshToken }, assertWanted))
    },
    async renew(session, isWanted) {
      if (channel === 'native') await inTurn(() => write(session, isWanted))
    },
    read: (assertWanted) =>
      inTurn(async () => {
        const text = await store.readRefreshToken()
        assertWanted()
        if (text === null) return undefined
        try {
          return decodeStoredSession(text)
        } catch {
          await clearQuietly()
          return undefined
        }
      }),
    clear: (isWanted) => inTurn(() => store.clear(isWanted)),
    settled: () => inTurn(async () => undefined),
  }
}

function holds(assertion: () => void): boolean {
  try {
    assertion()
    return true
  } catch {
    return false
  }
}
