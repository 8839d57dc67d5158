import { ageMs, monotonicNowMs } from '@/platform/clock'

/**
 * Gives the whole seconds that are left; 0 once it is over. One clock stands still while the phone sleeps, the other one may be
 * set: what has passed by either of them has passed.
 */
export function beginWait(seconds: number): () => number {
  const [startMs, stampMs] = [monotonicNowMs(), Date.now()]
  return () => {
    const passedMs = Math.max(monotonicNowMs() - startMs, ageMs(stampMs))
    return Math.max(0, Math.ceil(seconds - passedMs / 1000))
  }
}
