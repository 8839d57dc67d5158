import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { createWatchClockSync, type WatchClockSync } from './watch-clock-sync'

/** Who earns the points, with the server's clock as they measured it. */
export interface RewardActor {
  readonly clock: WatchClockSync
  isCurrent(): boolean
}

/** Null while nobody is signed in. */
export function captureRewardActor(): RewardActor | null {
  const session = getConsumerSession()
  const scope = captureScope()
  if (!scope || !session.getAccessToken()) return null
  const lease = session.captureSession()
  const isCurrent = (): boolean => lease.isCurrent() && Boolean(session.getAccessToken()) && captureScope() === scope
  return { isCurrent, clock: createWatchClockSync(isCurrent) }
}

/** Nothing while the app moves from one service to the other. */
function captureScope() {
  try {
    return captureConsumerScope()
  } catch {
    return undefined
  }
}
