import {
  clearAccountClosureRecovery,
  consumerLaneClients,
  getConsumerSession,
  hasPendingAccountClosure,
} from '@/api/consumer-auth'
import { createNativeFetcher } from '@/api/native-fetcher'
import { sendRequest } from '@/api/send-request'
import { captureConsumerScope } from '@/api/service-runtime'
import { writeMinorModeSubject } from '@/features/minor-mode/marker'
import { randomHex } from '@/platform/random'
import { accountConnections } from './account-connections'
import { rememberConsumerLoginIdentity } from './login-identity'
import { beginSignInAttempt } from './sign-in-attempt'
import { markSigningOut } from './sign-out-flag'

/** In a browser the next sign-in waits for the answer: no longer than it takes to read a code. */
const ANSWER_LIMIT_MS = __PHONE__ ? 15_000 : 5000
const TURN_LIMIT_MS = 1000

/**
 * Signs the user out on this device at once, also if the service refuses or can't be reached. Fails only when the stored token
 * can't be deleted. The account state is the caller's to change.
 */
export async function logoutConsumer(): Promise<void> {
  accountConnections.aiConsent?.forgetReturnUrl()
  await markSigningOut(
    () =>
      new Promise<void>((resolve, reject) => {
        let hasEnded = false
        const endHere = (): Promise<void> => {
          hasEnded = true
          return endLocalSession().then(resolve, reject)
        }
        // In a browser the turn comes after a call that renews the session. One that hangs ends with the session.
        const timer = setTimeout(endHere, TURN_LIMIT_MS)
        const signOut = async (): Promise<void> => {
          clearTimeout(timer)
          beginSignInAttempt()
          const answer = endServerSession()
          if (!hasEnded || getConsumerSession().getAccessToken()) await endHere()
          // In a browser the answer deletes the cookie, and that must not be the cookie of the next sign-in.
          await answer
        }
        consumerLaneClients.withCookieSessionChange(signOut, 'logout').catch(reject)
      }),
  )
}

/** Past the session's own client, which drops its calls when the session ends. */
async function endServerSession(): Promise<void> {
  const channel = __PHONE__ ? 'native' : 'web'
  const { origin: apiBaseUrl } = captureConsumerScope()
  const transport = { apiBaseUrl, channel, fetcher: createNativeFetcher(), timeoutMs: ANSWER_LIMIT_MS } as const
  const accessToken = getConsumerSession().getAccessToken()
  const body = JSON.stringify({ clientChannel: channel })
  const sending = { method: 'DELETE', accessToken, body, requestId: randomHex(32) }
  // The session ends here all the same.
  await sendRequest(transport, '/api/v1/auth/session', sending).catch(() => undefined)
}

async function endLocalSession(): Promise<void> {
  writeMinorModeSubject('')
  getConsumerSession().clearSession()
  rememberConsumerLoginIdentity(undefined)
  if (hasPendingAccountClosure()) await clearAccountClosureRecovery()
  else await consumerLaneClients.clearPersisted()
}
