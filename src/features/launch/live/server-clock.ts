import { monotonicNowMs } from '@/platform/clock'

export interface PremiereServerClock {
  /** The server's time in milliseconds since the epoch, NaN before the first observation. */
  read(): number
  /**
   * `sentAtMs`: when, on the monotonic clock, the read that brought `serverNow` was sent. Under one `key` the clock never
   * runs back.
   */
  observe(key: string, serverNow: string, sentAtMs?: number): void
  reset(): void
}

/** Tells the server's time between two answers. The phone's own date plays no part. */
export function createPremiereServerClock(now: () => number = monotonicNowMs): PremiereServerClock {
  let observedKey = ''
  /** The server's time when the monotonic clock read 0. */
  let originMs = Number.NaN
  let lastReadMs = -Infinity

  return {
    read() {
      if (Number.isNaN(originMs)) return Number.NaN
      // Stands still until the time has caught up with what was told before.
      return (lastReadMs = Math.max(lastReadMs, originMs + now()))
    },
    observe(key, serverNow, sentAtMs = now()) {
      if (key !== observedKey) lastReadMs = -Infinity
      observedKey = key
      const serverMs = Date.parse(serverNow)
      if (Number.isNaN(serverMs)) return
      // The answer was written at some moment between the sending of its read and now.
      const earliestMs = serverMs - now()
      const latestMs = serverMs - Math.min(sentAtMs, now())
      originMs = Number.isNaN(originMs) ? latestMs : Math.min(latestMs, Math.max(earliestMs, originMs))
    },
    reset() {
      observedKey = ''
      originMs = Number.NaN
      lastReadMs = -Infinity
    },
  }
}
