import { lagLeftMs } from './change-subjects'
import type { ReadOptions } from './request-types'

/**
 * For a read that follows a change and can tell whether it knows of it: asks at once, and takes the answer if it does. If not,
 * it asks again when every copy knows.
 */
export async function readAfterChange<Reading>(
  path: string,
  read: (options: ReadOptions) => Promise<Reading>,
  knowsOfIt: (reading: Reading) => boolean,
): Promise<Reading> {
  if (lagLeftMs(path) === 0) return read({})
  try {
    const reading = await read({ mayBeOlder: true })
    if (knowsOfIt(reading)) return reading
  } catch {
    // What is new may not be found yet.
  }
  return read({})
}
