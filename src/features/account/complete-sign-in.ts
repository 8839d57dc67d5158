import { getConsumerSession, type SessionLease } from '@/api/consumer-auth'
import { accountConnections } from './account-connections'
import { getAccountState } from './account-state'
import { readTokenSubject } from './login-identity'
import { logoutConsumer } from './sign-out'
import { normalizePhone } from './sms-cooldowns'

/** Tells the app who has signed in. Does nothing when somebody else has signed in, or out, since. */
export async function completeSignIn(phone: string, lease: SessionLease): Promise<void> {
  if (!lease.isCurrent()) return
  const accountId =
    readTokenSubject(getConsumerSession().getAccessToken()) ?? `acct-${normalizePhone(phone) || 'unknown'}`
  getAccountState().login(accountId)
  const isConsentGiven = (await accountConnections.aiConsent?.ensure({ prompt: false })) ?? true
  if (isConsentGiven && lease.isCurrent()) await accountConnections.nextDayRecommendation?.()
}

/** Signs out. What the phone keeps of the account stays. */
export async function logoutAndResetAccount(): Promise<void> {
  await logoutConsumer()
  // A person who has signed in while the service was asked stays signed in.
  if (!getConsumerSession().getAccessToken()) getAccountState().logout()
}

export function expireAccountState(): void {
  getAccountState().expire()
}
