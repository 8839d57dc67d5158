import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { ChatStreamError, ChatStreamHandle, ChatStreamHandlers, ReplyStreamRequest } from './reply-stream-types'
import { openBridgedStream, TRANSPORT_ERROR } from './stream-registry'

const SIGN_IN_NEEDED: ChatStreamError = { error: 'HTTP 401', status: 401, authRecoveryFailed: true }

const currentUser = (): string | undefined => getConsumerLoginIdentity()?.userId

/**
 * Reads the reply to a turn while it is being written. When the access token is refused, it is refreshed once, and the
 * stream begins anew. An error ends everything, and without a signed-in user it comes before this call returns.
 */
export function openReplyStream(request: ReplyStreamRequest, handlers: ChatStreamHandlers): ChatStreamHandle {
  const userId = currentUser()
  let isClosed = false
  let connection = 0
  let closeBridged: (() => void) | undefined
  let mayRefresh = true
  let isRefreshing = false
  const stopListening = getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') close()
  })

  function close(): void {
    isClosed = true
    connection += 1
    stopListening()
    closeBridged?.()
  }

  function report(error: ChatStreamError): void {
    if (isClosed) return
    close()
    if (currentUser() === userId) handlers.onError(error)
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
    const onError = (error: ChatStreamError): void => {
      if (isCurrent()) handleError(error, accessToken)
    }
    try {
      const closeOwn = openBridgedStream(request, { ...onlyWhile(isCurrent, handlers), onError }, accessToken)
      if (own === connection) closeBridged = closeOwn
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
    closeBridged?.()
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

function onlyWhile(isCurrent: () => boolean, handlers: ChatStreamHandlers): Omit<ChatStreamHandlers, 'onError'> {
  const guard =
    <Event>(handler: (event: Event) => void) =>
    (event: Event): void => {
      if (isCurrent()) handler(event)
    }
  return {
    onChunk: guard(handlers.onChunk),
    onTool: guard(handlers.onTool),
    onDone: guard(handlers.onDone),
    onTtsReady: guard(handlers.onTtsReady),
    onTtsError: guard(handlers.onTtsError),
  }
}
