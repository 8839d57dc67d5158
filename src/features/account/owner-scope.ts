import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from './login-identity'

/** Who does something, and at which service. What the phone keeps of it is found by both. */
export interface OwnerScope {
  /** Null for a guest. */
  readonly userId: string | null
  readonly serviceScope: string
  /** False once somebody has signed in or out, or the app talks to another service. */
  current(): boolean
}

const readUserId = (): string | null => getConsumerLoginIdentity()?.userId ?? null

export function captureOwnerScope(): OwnerScope {
  const lease = getConsumerSession().captureSession()
  const userId = readUserId()
  const service = captureConsumerScope()
  return {
    userId,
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
