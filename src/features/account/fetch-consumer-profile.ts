/*
 * Fetches the profile of the signed-in person, and lets overlapping calls of one session wait for
 * the same request.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { Result } from '@/lib/result'
import { fetchConsumerIdentity, type ConsumerProfile } from './consumer-profile'
import { getConsumerLoginIdentity } from './login-identity'
import { captureSessionCurrency } from './session-currency'
import { hasConsumerSession } from './session-guard'

type ProfileResult = Result<ConsumerProfile, 'missing_token' | 'network'>

let running: { isSameSession(): boolean; profile: Promise<ProfileResult> } | undefined

/** The profile of the signed-in person. Simultaneous calls share one answer. */
export function fetchConsumerProfile(): Promise<ProfileResult> {
  if (!hasConsumerSession()) return Promise.resolve({ ok: false, kind: 'missing_token', message: '请先登录' })
  // A request that an earlier session began isn't shared, as its answer may be about somebody
  // else.
  if (running?.isSameSession()) return running.profile
  const profile = fetchConsumerIdentity(getConsumerApiClient(), getConsumerLoginIdentity() ?? undefined)
  const own = { profile, isSameSession: captureSessionCurrency() }
  running = own
  void profile.finally(() => {
    // A later session may have put its own request here meanwhile, and that one has to stay.
    if (running === own) running = undefined
  })
  return profile
}
