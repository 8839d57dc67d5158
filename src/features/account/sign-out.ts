import {
  clearAccountClosureRecovery,
  consumerLaneClients,
  getConsumerSession,
  hasPendingAccountClosure,
  type SignInHandle,
} from '@/api/consumer-auth'
import { writeMinorModeSubject } from '@/features/minor-mode/marker'
import { accountConnections } from './account-connections'
import { rememberConsumerLoginIdentity } from './login-identity'
import { beginSignInAttempt } from './sign-in-attempt'
import { markSigningOut } from './sign-out-flag'

/**
 * Signs the user out, on this device also while offline. Fails only when the stored token can't be deleted. The account
 * state is the caller's to change.
 */
export async function logoutConsumer(): Promise<void> {
  accountConnections.aiConsent?.forgetReturnUrl()
  await markSigningOut(() => consumerLaneClients.withCookieSessionChange(signOut, 'logout'))
}

async function signOut(): Promise<void> {
  const handle = consumerLaneClients.capture(beginSignInAttempt())
  await endServerSession(handle)
  if (isCurrent(handle)) await endLocalSession()
}

async function endServerSession(handle: SignInHandle): Promise<void> {
  try {
    await handle.request('/api/v1/auth/session', {
      method: 'DELETE',
      skipAuthRefresh: true,
      body: JSON.stringify({ clientChannel: __PHONE__ ? 'native' : 'web' }),
    })
  } catch {
    // The session ends here all the same.
  }
}

/** False when somebody has signed in or out while the service was asked. */
function isCurrent(handle: SignInHandle): boolean {
  try {
    handle.assertCurrent()
    return true
  } catch {
    return false
  }
}

async function endLocalSession(): Promise<void> {
  writeMinorModeSubject('')
  getConsumerSession().clearSession()
  rememberConsumerLoginIdentity(undefined)
  if (hasPendingAccountClosure()) await clearAccountClosureRecovery()
  else await consumerLaneClients.clearPersisted()
}
