import { pause } from './pause'

const PAUSES_MS = [400, 800, 1600]

/**
 * For a write whose answer was lost, where the server may be at work for longer than reads wait by themselves. Reads again, at growing
 * distances, until the reading shows it; what still doesn't three seconds after the first reading is given as it is.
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
