import { consumerLaneClients, getConsumerSession, type SessionLease, type SignInHandle } from '@/api/consumer-auth'
import { readReferralToken } from '@/features/referral/referral-services'
import { accountConnections } from './account-connections'
import { captureSignInService } from './sign-in-attempt'

/**
 * Runs a sign-in so that an invitation that has just been opened counts for it. A link that is still being handled is
 * waited for, and the invitation only counts for somebody who wasn't signed in.
 */
export async function runReferralAwareSignIn<T>(
  phone: string,
  signIn: (handle: SignInHandle, referralToken?: string) => Promise<T>,
): Promise<T> {
  const lease = getConsumerSession().captureSession()
  const { referrals } = accountConnections
  await referrals?.waitForHandoffs()
  return consumerLaneClients.withCookieSessionChange(async () => {
    assertCurrent(lease)
    const handle = await captureSignInService(phone)
    if (!referrals || getConsumerSession().getAccessToken()) return signIn(handle)
    await referrals.acceptInstallReferrer(handle.origin)
    await referrals.waitForHandoffs()
    assertCurrent(lease)
    return signIn(handle, await readReferralToken(handle.origin))
  })
}

function assertCurrent(lease: SessionLease): void {
  if (!lease.isCurrent()) throw new Error('consumer_session_changed')
}
