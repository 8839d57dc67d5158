import { getConsumerApiClient, getConsumerSession } from './consumer-auth'
import { isTokenEnding } from './session-holder'

/** Before a call that takes long, or that doesn't pass through the request client. */
export async function renewEndingToken(leastMs?: number): Promise<void> {
  if (isTokenEnding(getConsumerSession(), leastMs)) await getConsumerApiClient().refreshSession()
}
