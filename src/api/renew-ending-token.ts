import { serverNowMs } from '@/platform/clock'
import { getConsumerApiClient, getConsumerSession } from './consumer-auth'

/** The token that came last. */
let newest: string | undefined

/**
 * Before a call that takes long, or that can't simply be sent again. A token that has just come isn't over, though it may look
 * so here: it isn't renewed once more.
 */
export async function renewEndingToken(leastMs = 0): Promise<void> {
  const session = getConsumerSession()
  const leftMs = Date.parse(session.getAccessExpiresAt() ?? '') - serverNowMs()
  if (!(leftMs <= leastMs) || session.getAccessToken() === newest) return
  await getConsumerApiClient().refreshSession()
  newest = session.getAccessToken()
}
