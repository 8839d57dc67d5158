import { vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { pause } from '@/lib/pause'
import type { Chance } from './chance'

/** What is asked about orders may need its time, on the posed clock. Gives the end of it. */
export function slowAnswers(chance: Chance): () => void {
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  const slow = vi.spyOn(client, 'request').mockImplementation(async (path, ...more) => {
    const delayMs = path.includes('-orders') ? chance.pick([0, 0, 0, 200, 2000]) : 0
    // Sent at once: an app that is killed sends nothing later on.
    const answer = await request(path, ...more)
    if (delayMs) await pause(delayMs)
    return answer
  })
  return () => slow.mockRestore()
}
