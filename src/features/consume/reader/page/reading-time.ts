/*
 * Adds up the stretches between `start` and `stop` and reports the sum to a tracker. The first
 * published chapter creates that tracker; later calls of `begin` change nothing, so the count runs
 * on across chapters.
 */
import { monotonicNowMs } from '@/platform/clock'
import {
  createQualificationTracker,
  submitConsumptionQualification,
  type QualificationTracker,
} from '../../content/consumption-qualification'
import type { ReaderSource } from '../reader-source'

const THRESHOLD_MS = 10_000

export type ReadingTime = ReturnType<typeof createReadingTime>

/** Ten seconds with a story in sight count as a view of it, once a visit. */
export function createReadingTime() {
  let tracker: QualificationTracker | undefined
  let countedMs = 0
  let since: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function start(): void {
    if (!tracker || since !== undefined) return
    since = monotonicNowMs()
    // Only the rest is waited for: after 4 seconds counted before a pause, the timer runs for 6.
    timer = setTimeout(stop, Math.max(0, THRESHOLD_MS - countedMs))
  }

  function stop(): void {
    clearTimeout(timer)
    if (since === undefined) return
    countedMs += monotonicNowMs() - since
    since = undefined
    void tracker?.observe(countedMs)
  }

  return {
    begin(source: ReaderSource, chapterId: string): void {
      if (tracker || source.kind !== 'release') return
      const { releaseId, token } = source
      tracker = createQualificationTracker({
        releaseId,
        componentId: chapterId,
        thresholdMs: THRESHOLD_MS,
        submit: (payload) => submitConsumptionQualification(payload, token),
      })
      start()
    },
    start,
    stop,
    end(): void {
      // The last stretch has to be counted and observed before the tracker is disposed of.
      stop()
      tracker?.dispose()
    },
  }
}
