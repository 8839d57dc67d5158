import { getConsumerApiClient } from './consumer-auth'
import type { RequestClient } from './request-client'

/** What modules use that can be given a client, or the way to get one, when their caller gives none. */
export async function loadConsumerApiClient(): Promise<RequestClient> {
  return getConsumerApiClient()
}
