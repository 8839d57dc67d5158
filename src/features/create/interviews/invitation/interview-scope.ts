import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope, consumerServiceContext } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

/** Who answers, and to which service. */
export interface InterviewScope {
  /** A user's id, or "anonymous". */
  readonly ownerScope: string
  readonly serviceScope: string
  /** False once somebody has signed in or out, or the app talks to another service. */
  current(): boolean
}

const readUserId = (): string | undefined => getConsumerLoginIdentity()?.userId

export function captureInterviewScope(): InterviewScope {
  const lease = getConsumerSession().captureSession()
  const userId = readUserId()
  const service = captureConsumerScope()
  return {
    ownerScope: userId ?? 'anonymous',
    serviceScope: JSON.stringify([service.origin || 'same-origin', service.lane]),
    current() {
      try {
        return lease.isCurrent() && readUserId() === userId && captureConsumerScope() === service
      } catch {
        // The app is on its way to another service.
        return false
      }
    },
  }
}

/** Tells of everything after which a captured scope may have ended. */
export function subscribeInterviewScope(listener: () => void): () => void {
  const removers = [
    getConsumerSession().subscribe(() => listener()),
    consumerServiceContext?.subscribe(() => listener()),
  ]
  return () => removers.forEach((remove) => remove?.())
}
