import { settleWithin } from '@/lib/settle-within'
import { shellModule, type ScreenBrightnessModule } from './shell'
import { nativePlatformName } from './system-info'

/** Levels go from 0 to 1. Every call may fail, and none hangs. */
export interface ScreenBrightness {
  read(): Promise<number>
  set(level: number): Promise<void>
  /** Whether it can also be given back while nobody sees the app. */
  restoreInBackground: boolean
  /**
   * Gives the phone the brightness back that it had before. A repeated attempt says what the app had asked for and got: a
   * level that is neither was chosen by the user since, and stays. Gives the level that then holds, when it is known.
   */
  restore(prior: number, earlier?: { requested: number; confirmed?: number }): Promise<number | undefined>
}

const ANSWER_LIMIT_MS = 3000
/** Hands the brightness back to the system's own setting, on Android only. */
const SYSTEM_LEVEL = -1

/** Two levels that the phone shows alike. */
export const isSameLevel = (one: number | undefined, other: number | undefined): boolean =>
  one !== undefined && other !== undefined && Math.round(one * 100) === Math.round(other * 100)

export const isLevel = (value: number): boolean => value >= 0 && value <= 1

/** Nothing where the phone doesn't let an app change it, as in a browser. */
export function createScreenBrightnessAdapter(
  phone: ScreenBrightnessModule | undefined = shellModule('screenBrightness'),
): ScreenBrightness | undefined {
  if (!phone) return undefined
  const inTime = <T>(answer: Promise<T>): Promise<T> =>
    settleWithin(answer, ANSWER_LIMIT_MS, () => new Error('The phone does not answer about its brightness'))
  const read = async (): Promise<number> => inTime(phone.read())
  const set = async (level: number): Promise<void> => inTime(phone.set(level))

  async function giveBack(prior: number): Promise<number> {
    try {
      await set(prior)
    } catch (error) {
      if (!isSameLevel(await read(), prior)) throw error
    }
    return prior
  }

  return {
    read,
    set,
    restoreInBackground: true,
    async restore(prior, earlier) {
      if (nativePlatformName() === 'android') {
        await set(SYSTEM_LEVEL)
        return undefined
      }
      if (!earlier) return giveBack(prior)
      const level = await read()
      if (!isLevel(level)) throw new Error('invalid brightness')
      const isOurs = isSameLevel(level, earlier.requested) || isSameLevel(level, earlier.confirmed)
      return isOurs && !isSameLevel(level, prior) ? giveBack(prior) : level
    },
  }
}
