import type { Pose } from './pose'

/** What covers the app. Whoever opens something else has left the screen before. */
let newestScreen = {}

/**
 * The system's own screens, such as its album, send the app to the background. It is back before they answer, and what
 * it does on its return may well get in the way of the answer.
 */
export async function coverApp<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const own = (newestScreen = {})
  setHidden(true)
  try {
    return await work()
  } finally {
    if (own === newestScreen) setHidden(false)
  }
}

const LOOK_MS = 5000
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Somebody in a wallet or a store takes their time, and looks back into the app meanwhile. False when they have opened something
 * else there: they don't return.
 */
export async function hesitate({ walletLooks, walletSeconds }: Pose): Promise<boolean> {
  const own = newestScreen
  const restMs = (walletSeconds * 1000) / (walletLooks + 1)
  for (let look = 0; look < walletLooks; look += 1) {
    await pause(restMs)
    setHidden(false)
    await pause(LOOK_MS)
    if (own !== newestScreen) return false
    setHidden(true)
  }
  if (restMs > 0) await pause(restMs)
  return own === newestScreen
}

/** Leaves whatever covers the app. */
export function returnToApp(): void {
  newestScreen = {}
  if (document.hidden) setHidden(false)
}

function setHidden(isHidden: boolean): void {
  if (isHidden) {
    Object.defineProperty(document, 'hidden', { configurable: true, value: true })
    Object.defineProperty(document, 'visibilityState', { configurable: true, value: 'hidden' })
  } else {
    Reflect.deleteProperty(document, 'hidden')
    Reflect.deleteProperty(document, 'visibilityState')
  }
  document.dispatchEvent(new Event('visibilitychange'))
}
