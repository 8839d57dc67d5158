import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery, type QueryRecord } from '@/lib/query'

/** What the server tells of a release, or of a part of it. Fails with what the client throws. */
export async function requestRelease(releaseId: string, query: QueryRecord, part = ''): Promise<unknown> {
  const path = withQuery(`/api/v1/releases/${encodeURIComponent(releaseId)}${part}`, query)
  return (await getConsumerApiClient().request(path, { method: 'GET' })).data
}
