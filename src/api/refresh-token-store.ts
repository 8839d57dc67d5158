import type { TokenBackend } from '@/platform/native-refresh-token-store'
import { raceWithTimeout } from './race-with-timeout'
import type { Channel } from './request-types'
import { createSerialQueue } from './serial-queue'

export type WriteOutcome =
  | { ok: true }
  | { ok: false; reasonCode: 'h5_token_persist_forbidden' | 'secure_store_unavailable'; message: string }

export interface RefreshTokenStore {
  readonly backendKind: TokenBackend['kind']
  /** `isWanted` is asked when the write's turn comes. A write that nobody wants any more fails and changes nothing. */
  writeRefreshToken(text: string, isWanted?: () => boolean): Promise<WriteOutcome>
  readRefreshToken(): Promise<string | null>
  /** Here too `isWanted` is asked when its turn comes; without it, the text is cleared in any case. */
  clear(isWanted?: () => boolean): Promise<void>
}

export interface RefreshTokenStoreOptions {
  channel: Channel
  backend: TokenBackend
  readTimeoutMs?: number
}

/** Counted from the call, the wait for earlier operations included. */
const CALL_TIMEOUT_MS = 15_000
const READ_TIMEOUT_MS = 5000

/** The phone's secure store as the session uses it: one operation at a time, and no caller waits for ever. */
export function createRefreshTokenStore(options: RefreshTokenStoreOptions): RefreshTokenStore {
  const { channel, backend, readTimeoutMs = READ_TIMEOUT_MS } = options
  const queue = createSerialQueue()

  function inTurn<T>(action: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const timeoutError = new Error('secure_store_timeout')
    return raceWithTimeout((signal) => queue(() => action(signal)), { timeoutMs: CALL_TIMEOUT_MS, timeoutError })
  }

  return {
    backendKind: backend.kind,

    async writeRefreshToken(text, isWanted = () => true) {
      if (channel === 'web') return refuse('h5_token_persist_forbidden', 'H5 must not persist bearer tokens')
      if (backend.kind === 'unavailable') {
        return refuse('secure_store_unavailable', 'Native secure storage is unavailable')
      }
      await inTurn(async (signal) => {
        if (signal.aborted || !isWanted()) throw new Error('session_commit_superseded')
        await backend.write(text)
      })
      return { ok: true }
    },

    async readRefreshToken() {
      if (channel === 'web') return null
      const timeoutError = new Error('secure_store_read_timeout')
      const text = await inTurn(() => raceWithTimeout(() => backend.read(), { timeoutMs: readTimeoutMs, timeoutError }))
      return typeof text === 'string' && text ? text : null
    },

    async clear(isWanted = () => true) {
      if (channel === 'web') return
      await inTurn(async () => {
        if (isWanted()) await backend.delete()
      })
    },
  }
}

function refuse(reasonCode: (WriteOutcome & { ok: false })['reasonCode'], message: string): WriteOutcome {
  return { ok: false, reasonCode, message }
}
