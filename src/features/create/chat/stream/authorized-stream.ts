import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { ChatStreamError, ChatStreamHandle } from './reply-stream-types'
import { TRANSPORT_ERROR } from './stream-registry'

const SIGN_IN_NEEDED: ChatStreamError = { error: 'HTTP 401', status: 401, authRecoveryFailed: true }

const currentUser = (): string | undefined => getConsumerLoginIdentity()?.userId

/** One try to read the stream. */
export interface StreamConnection {
  accessToken: string
  /** Whether what it says still counts. */
  isCurrent(): boolean
  fail(error: ChatStreamError): void
}

/**
 * Keeps a stream open for the signed-in user. When the access token is refused, it is refreshed once, and the stream
 * begins anew. An error ends everything, and without a signed-in user it comes before this call returns.
 */
export function openAuthorizedStream(
  /** Gives the call that closes the connection. */
  open: (connection: StreamConnection) => () => void,
  onError: (error: ChatStreamError) => void,
): ChatStreamHandle {
  const userId = currentUser()
  let isClosed = false
  let connection = 0
  let closeConnection: (() => void) | undefined
  let mayRefresh = true
  let isRefreshing = false
  const stopListening = getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') close()
  })

  function close(): void {
    isClosed = true
    connection += 1
    stopListening()
    closeConnection?.()
  }

  function report(error: ChatStreamError): void {
    if (isClosed) return
    close()
    if (currentUser() === userId) onError(error)
  }

  function connect(): void {
    if (isClosed) return
    if (!userId) return report(SIGN_IN_NEEDED)
    if (currentUser() !== userId) return close()
    const accessToken = getConsumerSession().getAccessToken()
    if (!accessToken) return report(SIGN_IN_NEEDED)

    connection += 1
    const own = connection
    const isCurrent = (): boolean => !isClosed && own === connection && currentUser() === userId
    const fail = (error: ChatStreamError): void => {
      if (isCurrent()) handleError(error, accessToken)
    }
    try {
      const closeOwn = open({ accessToken, isCurrent, fail })
      if (own === connection) closeConnection = closeOwn
      else closeOwn()
    } catch {
      report(TRANSPORT_ERROR)
    }
  }

  function handleError(error: ChatStreamError, accessToken: string): void {
    if (error.status !== 401 || error.terminal) return report(error)
    if (!mayRefresh) return report({ ...error, authRecoveryFailed: true })
    void renew(accessToken)
  }

  async function renew(rejectedToken: string): Promise<void> {
    mayRefresh = false
    isRefreshing = true
    connection += 1
    closeConnection?.()
    try {
      // Another request may have refreshed it meanwhile.
      if (getConsumerSession().getAccessToken() === rejectedToken) await getConsumerApiClient().refreshSession()
    } catch {
      return report({ error: 'stream_auth_refresh_failed', authRecoveryFailed: true })
    }
    isRefreshing = false
    connect()
  }

  connect()
  return {
    close,
    suspendReconnect() {
      mayRefresh = false
      if (isRefreshing) report({ error: 'stream_auth_recovery_suspended', authRecoveryFailed: true })
    },
  }
}
