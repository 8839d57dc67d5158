import { pause } from '@/lib/pause'
import { failureFacts } from './api-client-error'
import { copies } from './own-changes'

/** For what the server has just named or made. Where it says that there is none, it doesn't know of it yet, and is asked again. */
export async function onceKnown<Reading>(read: () => Promise<Reading>): Promise<Reading> {
  try {
    return await read()
  } catch (error) {
    const { status, serverCode = 'route_not_found' } = failureFacts(error)
    if (status !== 404 || serverCode === 'route_not_found') throw error
    await pause(copies.lagMs)
    return read()
  }
}
