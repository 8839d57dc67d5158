import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'

/** Who earns the points. */
export interface RewardActor {
  isCurrent(): boolean
}

/** Null while nobody is signed in. */
export function captureRewardActor(): RewardActor | null {
  const session = getConsumerSession()
  const scope = captureScope()
  if (!scope || !session.getAccessToken()) return null
  const lease = session.captureSession()
  return { isCurrent: () => lease.isCurrent() && Boolean(session.getAccessToken()) && captureScope() === scope }
}

/** Nothing while the app moves from one service to the other. */
function captureScope() {
  try {
    return captureConsumerScope()
  } catch {
    return undefined
  }
}
