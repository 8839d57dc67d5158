import { getConsumerSession } from '@/api/consumer-auth'
import { consumerServiceContext } from '@/api/service-runtime'
import { captureOwnerScope } from '@/features/account/owner-scope'

/** Who answers, and to which service. */
export interface InterviewScope {
  /** A user's id, or "anonymous". */
  readonly ownerScope: string
  readonly serviceScope: string
  /** False once somebody has signed in or out, or the app talks to another service. */
  current(): boolean
}

export function captureInterviewScope(): InterviewScope {
  const { userId, serviceScope, current } = captureOwnerScope()
  return { ownerScope: userId ?? 'anonymous', serviceScope, current }
}

/** Tells of everything after which a captured scope may have ended. */
export function subscribeInterviewScope(listener: () => void): () => void {
  const removers = [
    getConsumerSession().subscribe(() => listener()),
    consumerServiceContext?.subscribe(() => listener()),
  ]
  return () => removers.forEach((remove) => remove?.())
}
