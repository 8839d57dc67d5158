/*
 * Takes the native splash away at most once, on whichever timer comes first: a short delay after
 * the first navigation or the watchdog. Both work on one shared instance, so a second call arms no
 * second timer.
 */
import { startTimer } from '@/platform/clock'
import { closeNativeSplash } from '@/platform/splash'

/** The splash closes after this time, also if the start hangs. */
const WATCHDOG_MS = 5000
const DELAY_AFTER_FIRST_PAGE_MS = 260

export interface SplashCloser {
  armWatchdog(): void
  afterFirstNavigation(delayMs?: number): void
  close(): boolean
  settle(): boolean
}

function createSplashCloser(
  findClosingCall: () => (() => void) | undefined,
  setTimer: (action: () => void, delayMs: number) => unknown = startTimer,
): SplashCloser {
  let isClosed = false
  let isCloseScheduled = false
  let isWatchdogArmed = false

  // A missing or throwing call leaves isClosed false, so a later attempt may still succeed.
  function close(): boolean {
    if (isClosed) return false
    try {
      const closingCall = findClosingCall()
      if (!closingCall) return false
      closingCall()
    } catch {
      return false
    }
    isClosed = true
    return true
  }

  // The last attempt: afterwards the splash counts as closed even if closing failed.
  function settle(): boolean {
    const hasClosedNow = close()
    isClosed = true
    return hasClosedNow
  }

  function armWatchdog(): void {
    if (isClosed || isWatchdogArmed) return
    isWatchdogArmed = true
    setTimer(settle, WATCHDOG_MS)
  }

  function afterFirstNavigation(delayMs = 0): void {
    armWatchdog()
    if (isClosed || isCloseScheduled) return
    isCloseScheduled = true
    // Zero and negative delays also become 260 ms; the welcome page passes 1700.
    setTimer(close, delayMs > 0 ? delayMs : DELAY_AFTER_FIRST_PAGE_MS)
  }

  return { armWatchdog, afterFirstNavigation, close, settle }
}

let splashCloser: SplashCloser | undefined

export function getSplashCloser(): SplashCloser {
  splashCloser ??= createSplashCloser(closeNativeSplash)
  return splashCloser
}
