export interface ProgressThrottle {
  /** Notifies at once, or at the end of the window that is open. */
  request(isUrgent: boolean): void
  cancel(): void
}

/** Lets one notification through in each window. The last request of a window is never lost. */
export function createProgressThrottle(windowMs: number, now: () => number, notify: () => void): ProgressThrottle {
  let lastNotifiedMs = Number.NEGATIVE_INFINITY
  let timer: ReturnType<typeof setTimeout> | undefined

  function request(isUrgent: boolean): void {
    const elapsedMs = now() - lastNotifiedMs
    if (isUrgent || elapsedMs >= windowMs) return notifyNow()
    // A clock that was set back must not hold the notification for hours.
    timer ??= setTimeout(notifyNow, Math.min(windowMs, Math.max(0, windowMs - elapsedMs)))
  }

  function notifyNow(): void {
    cancel()
    lastNotifiedMs = now()
    notify()
  }

  function cancel(): void {
    clearTimeout(timer)
    timer = undefined
  }

  return { request, cancel }
}
