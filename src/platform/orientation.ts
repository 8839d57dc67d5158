import { readonly, shallowRef } from 'vue'
import { classifyAspect } from '@/lib/aspect'
import { settleWithin } from '@/lib/settle-within'
import { shellModule, type OrientationModule } from './shell'
import { readWindowInfo } from './system-info'

const TURN_LIMIT_MS = 3000

const isTurned = shallowRef(false)
/** An app's film has the whole screen, and a tablet's is as wide as a computer's. */
export const isScreenTurned = readonly(isTurned)

/** False in a browser and on phones that can't be turned by an app. */
export const canLockOrientation = (): boolean => shellModule('orientation') !== undefined

export function isWindowLandscape(): boolean {
  const { windowWidth, windowHeight } = readWindowInfo()
  return classifyAspect({ width: windowWidth, height: windowHeight }).orientation === 'landscape'
}

/**
 * One request after another, also those of different pages. Landscape fills the screen, and portrait gives back what was before.
 */
export function createOrientationLock(findScreen: () => OrientationModule | undefined) {
  let previous: Promise<unknown> = Promise.resolve()
  let wasFullScreen: boolean | undefined

  async function turn(isLandscape: boolean): Promise<void> {
    const screen = findScreen()
    if (!screen) return
    if (isLandscape) wasFullScreen ??= screen.isFullScreen()
    isTurned.value = isLandscape
    try {
      const turned = screen.lock(isLandscape ? 'landscape-primary' : 'portrait-primary')
      await settleWithin(turned, TURN_LIMIT_MS, () => new Error('The phone does not say whether its screen has turned'))
      if (isLandscape) screen.setFullScreen(true)
    } finally {
      if (!isLandscape && wasFullScreen !== undefined) {
        screen.setFullScreen(wasFullScreen)
        wasFullScreen = undefined
      }
    }
  }

  /** Rejects when the phone refuses. */
  return (isLandscape: boolean): Promise<void> => {
    const turned = previous.then(() => turn(isLandscape))
    previous = turned.catch(() => undefined)
    return turned
  }
}

export const lockScreenOrientation = createOrientationLock(() => shellModule('orientation'))
