import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { environmentForOrigin, shareOriginForEnvironment, type EnvironmentName } from '@/lib/environments'

/** Invitations count within one environment. Nothing for a service that belongs to none. */
export function referralScopeOf(origin = captureConsumerScope().origin): EnvironmentName | null {
  return environmentForOrigin(origin)
}

export const currentShareOrigin = (): string | null => shareOriginForEnvironment(referralScopeOf())

export interface ReferralScope {
  environment: EnvironmentName | null
  service: ReturnType<typeof captureConsumerScope>
  /** True while nobody has signed in and the service is the same. */
  active(): boolean
}

export function captureReferralScope(): ReferralScope {
  const service = captureConsumerScope()
  const session = getConsumerSession()
  const lease = session.captureSession()
  const active = (): boolean => captureConsumerScope() === service && lease.isCurrent() && !session.getAccessToken()
  return { environment: referralScopeOf(service.origin), service, active }
}
