import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { renewEndingToken } from '@/api/renew-ending-token'
import type { RequestClient } from '@/api/request-client'
import { assertConsumerScope, captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

export const VOICE_INTERRUPTED = 'voice_send_interrupted'

/**
 * Sends only as long as the same person is signed in, and the work is still wanted. A recording outlives its page, and must never
 * reach somebody else's chat.
 */
export function createGuardedVoiceClient(isActive: () => boolean): RequestClient {
  const scope = captureConsumerScope()
  const client = getConsumerApiClient()
  const session = getConsumerSession()
  const ownToken = session.getAccessToken()
  const userId = getConsumerLoginIdentity()?.userId

  /** A refreshed token of the same user will do. */
  function requireToken(): string {
    assertConsumerScope(scope)
    const isSameUser = !userId || getConsumerLoginIdentity()?.userId === userId
    const token = userId ? session.getAccessToken() : ownToken
    if (!isActive() || !ownToken || !isSameUser || !token) throw new Error(VOICE_INTERRUPTED)
    return token
  }

  /** The token can run out while somebody talks. */
  async function refreshWhenExpired(): Promise<void> {
    requireToken()
    if (userId) await renewEndingToken()
  }

  return {
    ...client,
    async request(path, options = {}) {
      await refreshWhenExpired()
      const send = (token: string) => {
        const headers = { ...options.headers, Authorization: `Bearer ${token}` }
        return client.request(path, { ...options, headers, auth: 'anonymous', skipAuthRefresh: true })
      }
      const token = requireToken()
      const response = await send(token).catch(async (error: unknown) => {
        if (!userId || failureFacts(error).status !== 401) throw error
        // Another call may have renewed it meanwhile.
        if (requireToken() === token) await client.refreshSession()
        return send(requireToken())
      })
      assertConsumerScope(scope)
      return response
    },
  }
}
