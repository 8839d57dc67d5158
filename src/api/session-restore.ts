import { ApiClientError, isRefreshRejected } from './api-client-error'
import type { LaneInstance, LaneInstances } from './lane-instances'
import type { Channel, RequestClient } from './request-client'
import { isGuestRefusal } from './session-refresh'

export type SessionRestoreState =
  /** `hasSignedIn`: by themselves, while the phone still tried. Then nobody is known again. */
  | { state: 'authenticated'; hasSignedIn?: true }
  | { state: 'anonymous'; reason: 'missing_credential' | 'invalid_credential' }
  /** The account is being closed. The stored token stays, so that its owner can still call that off. */
  | { state: 'closure_pending' }
  | { state: 'retryable'; reason: RetryReason }

type RetryReason = 'secure_store' | 'network' | 'timeout' | 'rate_limited' | 'server' | 'unknown'

export interface SessionRestoreOptions {
  channel: Channel
  instances: LaneInstances
  readStored(): Promise<{ owner: LaneInstance; refreshToken: string } | undefined>
  clearStored(isWanted: () => boolean): Promise<void>
  hasPendingClosure(client: RequestClient, refreshToken: string): Promise<boolean>
}

/** Exchanges the refresh token that the phone has kept, or a browser's cookie, for a new session. Never rejects. */
export function createSessionRestore(options: SessionRestoreOptions): () => Promise<SessionRestoreState> {
  const { instances } = options

  async function restore(): Promise<SessionRestoreState> {
    if (instances.current().consumerSession.getAccessToken()) return { state: 'authenticated' }
    if (options.channel === 'web') return renew(instances.current())
    let stored
    try {
      stored = await options.readStored()
    } catch {
      return retryable('secure_store')
    }
    if (!stored) return { state: 'anonymous', reason: 'missing_credential' }
    const { owner, refreshToken } = stored
    let isClosing
    try {
      isClosing = await options.hasPendingClosure(owner.consumer, refreshToken)
    } catch {
      return retryable('network')
    }
    if (!instances.isCurrent(owner)) return retryable('unknown')
    if (isClosing) return { state: 'closure_pending' }
    return renew(owner, refreshToken)
  }

  /** Whoever reads as a guest meanwhile reads on, however it ends. */
  async function renew(owner: LaneInstance, refreshToken?: string): Promise<SessionRestoreState> {
    const { consumerSession, consumer } = owner
    try {
      await consumer.refreshSession(undefined, refreshToken)
      // A listener may have ended the new session already.
      return consumerSession.getAccessToken() ? { state: 'authenticated' } : retryable('unknown')
    } catch (error) {
      if (!instances.isCurrent(owner)) return retryable('unknown')
      if (isGuestRefusal(options, error)) return { state: 'anonymous', reason: 'missing_credential' }
      if (!isRefreshRejected(error)) return retryable(reasonOf(error))
      await options.clearStored(() => instances.isCurrent(owner)).catch(() => undefined)
      return { state: 'anonymous', reason: 'invalid_credential' }
    }
  }

  let running: Promise<SessionRestoreState> | undefined
  // Two at once would both send the one stored token, and the service takes its second use for theft.
  return () => {
    running ??= restore()
      .catch(() => retryable('unknown'))
      .finally(() => (running = undefined))
    return running
  }
}

function retryable(reason: RetryReason): SessionRestoreState {
  return { state: 'retryable', reason }
}

function reasonOf(error: unknown): RetryReason {
  if (!(error instanceof ApiClientError)) return 'unknown'
  const { code, status = 0 } = error
  if (code === 'network_error' || code === 'aborted') return 'network'
  if (code === 'timeout') return 'timeout'
  if (status === 429) return 'rate_limited'
  return status >= 500 ? 'server' : 'unknown'
}
