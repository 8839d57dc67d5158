import { getConsumerSession } from '@/api/consumer-auth'
import { consumerServiceContext } from '@/api/service-runtime'
import { getAccountState } from './account-state'
import { getConsumerLoginIdentity } from './login-identity'

/** Who is signed in, and since when. Empty when nobody is. */
export function readSessionOwner(): string {
  const userId = getConsumerLoginIdentity()?.userId
  const isSignedIn = userId && getConsumerSession().getAccessToken()
  return isSignedIn ? `${userId}|${getAccountState().getSessionGeneration()}` : ''
}

/** Call it before waiting for the server. The result tells whether the answer still belongs to the same session. */
export function captureSessionCurrency(): () => boolean {
  const account = getAccountState()
  const generation = account.getSessionGeneration()
  const lease = getConsumerSession().captureSession()
  return () => lease.isCurrent() && account.getSessionGeneration() === generation
}

/** Hears everything after which an earlier capture may no longer hold. */
export function subscribeSessionChanges(listener: () => void): () => void {
  const removers = [
    getConsumerSession().subscribe(() => listener()),
    getAccountState().subscribe(() => listener()),
    consumerServiceContext?.subscribe(() => listener()),
  ]
  return () => removers.forEach((remove) => remove?.())
}
