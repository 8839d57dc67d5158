import { openSession } from '../sessions'
import type { World } from '../world'

const HOUR_MS = 3_600_000

const PHONES: Record<string, string> = { android: 'Stage 6', ios: 'iPhone 15', harmony: 'Pad 7' }

/** A person who begins signed in has used the app before: on a browser, and on a phone that told nothing of itself. */
export function openSampleSession(world: World, userId: string, phone: string): string {
  if (!world.signedInOnce.has(userId)) {
    openSession(world, userId, { label: 'Chrome · macOS', platform: 'web' }, Date.now() - 26 * HOUR_MS)
    openSession(world, userId, undefined, Date.now() - 400 * HOUR_MS)
  }
  const model = PHONES[phone]
  const device = model ? { label: `Tavlo App · ${model}`, platform: phone } : undefined
  return openSession(world, userId, device).refreshToken
}
