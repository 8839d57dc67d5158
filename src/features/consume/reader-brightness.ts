import { isLevel, isSameLevel, type ScreenBrightness } from '@/platform/screen-brightness'
import {
  enqueueBrightness,
  isBrightnessForeground,
  pendingBrightnessRestore,
  replaceBrightnessRestore,
  restorePendingBrightness,
  warnOfBrightness,
} from './reader/brightness/pending-restore'

export { restorePendingBrightness, setBrightnessForeground } from './reader/brightness/pending-restore'

export interface ReaderBrightnessState {
  /** "retry": something failed. "unsupported": the phone lets no app change its brightness. */
  status: 'loading' | 'unsupported' | 'ready' | 'retry'
  /** The last known level, from 0 to 1. */
  value?: number
}

export type BrightnessLeave = 'restored' | 'retrying' | 'deferred'

const DARKEST = 0.05

/** The reader that is on screen. */
let owner: object | undefined

/**
 * One reader's hold on the screen's brightness. It enters whenever its page is shown and leaves when the page is hidden or
 * closed, and the phone then gets its own brightness back, however often that has to be tried.
 */
export function createReaderBrightnessControl(
  screen: ScreenBrightness | undefined,
  onState: (state: ReaderBrightnessState) => void,
) {
  const self = {}
  /** The phone's own level, from before the reader changed it. */
  let prior: number | undefined
  let requested: number | undefined
  let applied: number | undefined
  let confirmed: number | undefined
  let lastKnown: number | undefined
  let isEntered = false
  let generation = 0
  let lastLeave: Promise<BrightnessLeave> = Promise.resolve('restored')

  /** Asked before anything is done: a newer wish or another page may have come. */
  function begin(): () => boolean {
    const mine = ++generation
    return () => owner === self && generation === mine
  }

  function show(status: 'ready' | 'retry', value = lastKnown): void {
    onState({ status, ...(value !== undefined && { value }) })
  }

  async function readLevel(phone: ScreenBrightness): Promise<number | undefined> {
    try {
      const level = await phone.read()
      if (isLevel(level)) return (lastKnown = level)
      warnOfBrightness('read_invalid')
    } catch {
      warnOfBrightness('read_failed')
    }
    return undefined
  }

  /** What another reader still owes comes first. False: this one waits for it, and enters by itself then. */
  async function takeOver(phone: ScreenBrightness, isCurrent: () => boolean): Promise<boolean> {
    if (await restorePendingBrightness()) return true
    const record = pendingBrightnessRestore()
    if (!record || !isCurrent()) return false
    record.afterRestore = { owner: self, resume: () => void enqueueBrightness(() => enterNow(phone, isCurrent)) }
    requested = confirmed
    show('retry')
    return false
  }

  async function enterNow(phone: ScreenBrightness, isCurrent: () => boolean): Promise<void> {
    if (!isCurrent() || !(await takeOver(phone, isCurrent)) || !isCurrent()) return
    const level = await readLevel(phone)
    if (!isCurrent()) return
    prior = level
    const isReady = level !== undefined && (requested === undefined || (await apply(phone, requested, level, true)))
    if (isCurrent()) show(isReady ? 'ready' : 'retry')
  }

  async function setNow(phone: ScreenBrightness, level: number, isCurrent: () => boolean): Promise<boolean> {
    if (!isCurrent()) return true
    if (prior === undefined) {
      if (!(await takeOver(phone, isCurrent))) return !isCurrent()
      prior = await readLevel(phone)
    }
    if (!isCurrent()) return true
    const isApplied = prior !== undefined && (await apply(phone, level, prior, false))
    if (!isCurrent()) return true
    if (!isApplied) requested = confirmed
    show(isApplied ? 'ready' : 'retry')
    return isApplied
  }

  async function apply(phone: ScreenBrightness, level: number, from: number, isAgain: boolean): Promise<boolean> {
    if (pendingBrightnessRestore()?.owner === self && applied === level) return true
    oweRestore(phone, level, from)
    try {
      await phone.set(level)
    } catch {
      warnOfBrightness(isAgain ? 'reapply_failed' : 'write_failed')
      if (!isSameLevel(await readLevel(phone), level)) return false
    }
    applied = confirmed = lastKnown = level
    return true
  }

  function oweRestore(phone: ScreenBrightness, level: number, from: number): void {
    let isFirstTry = true
    replaceBrightnessRestore({
      owner: self,
      restoreInBackground: phone.restoreInBackground,
      isDue: false,
      retryCount: 0,
      async restore() {
        const earlier = isFirstTry ? undefined : { requested: level, confirmed: lastKnown }
        isFirstTry = false
        lastKnown = (await phone.restore(from, earlier)) ?? lastKnown
      },
    })
  }

  async function leaveNow(): Promise<BrightnessLeave> {
    prior = applied = undefined
    const record = pendingBrightnessRestore()
    if (record?.owner !== self) return 'restored'
    record.isDue = true
    const canRestore = isBrightnessForeground() || record.restoreInBackground
    if (canRestore && (await restorePendingBrightness())) return 'restored'
    return isBrightnessForeground() ? 'retrying' : 'deferred'
  }

  function stopWaiting(): void {
    const record = pendingBrightnessRestore()
    if (record?.afterRestore?.owner === self) record.afterRestore = undefined
  }

  return {
    async enter(): Promise<void> {
      if (!screen || isEntered) return
      isEntered = true
      owner = self
      const isCurrent = begin()
      await enqueueBrightness(() => enterNow(screen, isCurrent))
    },

    /** True when the level is applied, or when a newer wish has taken its place. */
    async set(level: number): Promise<boolean> {
      if (!screen || owner !== self || !Number.isFinite(level)) return false
      stopWaiting()
      const wanted = Math.min(1, Math.max(DARKEST, level))
      requested = wanted
      const isCurrent = begin()
      return enqueueBrightness(() => setNow(screen, wanted, isCurrent))
    },

    /** Called again, it gives the same answer. */
    leave(): Promise<BrightnessLeave> {
      if (!isEntered) return lastLeave
      isEntered = false
      stopWaiting()
      if (owner === self) owner = undefined
      generation += 1
      lastLeave = enqueueBrightness(leaveNow)
      return lastLeave
    },
  }
}
