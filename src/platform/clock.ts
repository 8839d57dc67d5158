import { shellModule } from './shell'

/** Milliseconds that only grow, also when the wall clock is set back. Only the difference of two readings means anything. */
export function monotonicNowMs(): number {
  const now = globalThis.performance?.now()
  return Number.isFinite(now) ? now : Date.now()
}

/** Wall-clock time in milliseconds; with `originOnly` the moment at which the app's process started. */
export function launchClockMs(originOnly = false): number {
  const origin = globalThis.performance?.timeOrigin
  if (!Number.isFinite(origin)) return Date.now()
  return originOnly ? origin : origin + performance.now()
}

/** A timer that does not keep a process alive, where the platform has processes. Gives the call that stops it. */
export function setUnrefTimeout(action: () => void, delayMs: number): () => void {
  const timer: ReturnType<typeof setTimeout> | number = setTimeout(action, delayMs)
  if (typeof timer === 'object') timer.unref?.()
  return () => clearTimeout(timer)
}

/** The wall-clock moment at which `monotonicNowMs` reads 0; 0 when unknown. */
export function readTimeOriginMs(): number {
  const origin = globalThis.performance?.timeOrigin
  return Number.isFinite(origin) && origin >= 0 ? origin : 0
}

/** A clock that the user can't set. NaN when the phone has none. */
export function readMonotonicClockMs(): number {
  try {
    const now = globalThis.performance?.now() ?? shellModule('clock')?.uptimeMs()
    return typeof now === 'number' ? now : Number.NaN
  } catch {
    return Number.NaN
  }
}
