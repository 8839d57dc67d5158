import { createSerialQueue } from '@/api/serial-queue'
import { onAppVisibility } from '@/platform/app-visibility'
import { writeLog } from '@/platform/log'

/** The phone's own brightness, which one reader has changed and still owes. */
export interface PendingRestore {
  /** Of the reader that changed it. */
  owner: object
  restoreInBackground: boolean
  /** It is to be given back now, and not only once the reader is left. */
  isDue: boolean
  retryCount: number
  restore(): Promise<void>
  /** A reader that waits for this. */
  afterRestore?: { owner: object; resume(): void }
}

const RETRY_DELAYS_MS = [250, 750, 2000, 8000, 30_000] as const
const LAST_RETRY = RETRY_DELAYS_MS.length - 1

/** Everything that readers do with the brightness runs one after another. */
export const enqueueBrightness = createSerialQueue()

let pending: PendingRestore | undefined
let isForeground = true
let retryTimer: ReturnType<typeof setTimeout> | undefined

export const pendingBrightnessRestore = (): PendingRestore | undefined => pending
export const isBrightnessForeground = (): boolean => isForeground

export function replaceBrightnessRestore(next: PendingRestore): void {
  pending = next
}

/** True when nothing is owed any more. Belongs into the queue. */
export async function restorePendingBrightness(): Promise<boolean> {
  const record = pending
  if (!record) return true
  record.isDue = true
  try {
    await record.restore()
  } catch {
    warnOfBrightness('restore_failed')
    retryLater(record)
    return false
  }
  pending = undefined
  stopRetrying()
  record.afterRestore?.resume()
  return true
}

function retryLater(record: PendingRestore): void {
  if (!isForeground || retryTimer !== undefined) return
  const delayMs = RETRY_DELAYS_MS[record.retryCount]
  record.retryCount = Math.min(LAST_RETRY, record.retryCount + 1)
  retryTimer = setTimeout(() => {
    retryTimer = undefined
    if (isForeground && pending === record && record.isDue) void enqueueBrightness(restorePendingBrightness)
  }, delayMs)
}

function stopRetrying(): void {
  clearTimeout(retryTimer)
  retryTimer = undefined
}

/** Nothing is tried again while nobody sees the app, and at once when it is back. */
export function setBrightnessForeground(isNowForeground: boolean): void {
  if (isForeground === isNowForeground) return
  isForeground = isNowForeground
  stopRetrying()
  if (!isForeground || !pending?.isDue) return
  pending.retryCount = 0
  void enqueueBrightness(restorePendingBrightness)
}
// Loaded with the first reader, and so always while the app is in front.
onAppVisibility((visibility) => setBrightnessForeground(visibility === 'visible'))

type BrightnessFailure = 'read_invalid' | 'read_failed' | 'restore_failed' | 'reapply_failed' | 'write_failed'

export function warnOfBrightness(failure: BrightnessFailure): void {
  const message = `lumo_reader_brightness_${failure}`
  writeLog({ level: 'warning', source: 'features/consume/reader-brightness', message })
}
