import { pause } from './pause'

const PAUSES_MS = [400, 800, 1600]

/**
 * For a write whose answer was lost: the server may still be at work. Reads again, at growing distances, until the reading shows
 * it; what still doesn't after three seconds is given as it is.
 */
export async function readUntil<Reading>(
  read: () => Promise<Reading>,
  isShown: (reading: Reading) => boolean,
): Promise<Reading> {
  let reading = await read()
  for (const pauseMs of PAUSES_MS) {
    if (isShown(reading)) break
    await pause(pauseMs)
    reading = await read()
  }
  return reading
}
