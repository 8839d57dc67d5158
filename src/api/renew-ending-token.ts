import { endOnArrival } from '@/platform/arrival'
import { serverNowMs } from '@/platform/clock'
import { getConsumerApiClient, getConsumerSession } from './consumer-auth'

/** The token that came last, and until when it is taken for good. */
let newest: { token?: string; endsAt: string } | undefined

/**
 * Before a call that takes long, or that can't simply be sent again. A token that has just come isn't over, though it may look
 * so here: it isn't renewed once more.
 */
export async function renewEndingToken(leastMs = 0): Promise<void> {
  const session = getConsumerSession()
  const readEnd = (): string => session.getAccessExpiresAt() ?? ''
  const endsAt = session.getAccessToken() === newest?.token ? newest?.endsAt : readEnd()
  if (!(Date.parse(endsAt ?? '') - serverNowMs() <= leastMs)) return
  await getConsumerApiClient().refreshSession()
  newest = { token: session.getAccessToken(), endsAt: endOnArrival(readEnd()) }
}
