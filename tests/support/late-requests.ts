import { vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { Chance } from './chance'

const LOST = new ApiClientError('timeout', 'given up')
const BUSY = [409, 429].map((status) => new ApiClientError('conflict', 'busy', { status, serverCode: 'unheard_of' }))

/**
 * The server takes some writes on only seconds later. By then the phone has given them up, or the web view has repeated them, and
 * the server has refused that because it was at work on the first half. Call the result to end that.
 */
export function lateRequests(chance: Chance): () => void {
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  const late = vi.spyOn(client, 'request').mockImplementation(async (path, options, ...more) => {
    if (options?.method !== 'POST' || !chance.isIn(0.2)) return request(path, options, ...more)
    setTimeout(() => void request(path, options, ...more).catch(() => undefined), chance.pick([500, 5000, 10_000]))
    throw chance.pick([LOST, ...BUSY]) ?? LOST
  })
  return () => late.mockRestore()
}
