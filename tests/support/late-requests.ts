import { vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { Chance } from './chance'

/** Some writes are given up by the phone, and reach the server all the same, seconds later. Call the result to end that. */
export function lateRequests(chance: Chance): () => void {
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  const late = vi.spyOn(client, 'request').mockImplementation(async (path, options, ...more) => {
    if (options?.method !== 'POST' || !chance.isIn(0.2)) return request(path, options, ...more)
    setTimeout(() => void request(path, options, ...more).catch(() => undefined), chance.pick([500, 5000, 10_000]))
    throw new ApiClientError('timeout', 'given up')
  })
  return () => late.mockRestore()
}
