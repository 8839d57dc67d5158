/*
 * Counts what an upload does and reports its progress to an optional listener. The upload code
 * changes `counts` and `moments`, directly or through `noteStop` and `countPut`, and a report
 * sends a flat copy of both with the stage and the time since the start. After the first terminal
 * stage nothing more is reported, though the numbers can still change.
 */
import { monotonicNowMs } from '@/platform/clock'
import { randomBase36 } from '@/platform/random'

export type UploadStage = 'first-part' | 'stopped' | 'ready' | 'failed' | 'unsupported' | 'cancelled'

/** How an upload went. All times are in milliseconds since it began. */
export interface UploadMetrics {
  stage: UploadStage
  uploadRunId: string
  elapsedMs: number
  firstPartStartedMs: number | null
  stoppedMs: number | null
  confirmedBytesAtStop: number | null
  originalBytes: number | null
  putAttempts: number
  attemptedPutBytes: number
  postStopAttemptedPutBytes: number
  retryAttempts: number
  recoveredParts: number
}

const TERMINAL: readonly UploadStage[] = ['ready', 'failed', 'unsupported', 'cancelled']

export function createUploadMetrics(onMetrics?: (metrics: UploadMetrics) => void) {
  const startedAt = monotonicNowMs()
  const counts = {
    putAttempts: 0,
    attemptedPutBytes: 0,
    postStopAttemptedPutBytes: 0,
    retryAttempts: 0,
    recoveredParts: 0,
  }
  const moments: Pick<UploadMetrics, 'firstPartStartedMs' | 'stoppedMs' | 'confirmedBytesAtStop' | 'originalBytes'> = {
    firstPartStartedMs: null,
    stoppedMs: null,
    confirmedBytesAtStop: null,
    originalBytes: null,
  }
  const uploadRunId = `${Date.now()}-${randomBase36(6)}`
  let isOver = false
  const elapsedMs = (): number => monotonicNowMs() - startedAt

  function report(stage: UploadStage): void {
    if (isOver) return
    // Set before the listener runs, so that a report made from inside it can't send a second
    // ending.
    isOver = TERMINAL.includes(stage)
    try {
      onMetrics?.({ stage, uploadRunId, elapsedMs: elapsedMs(), ...moments, ...counts })
    } catch {
      // A fault of `onMetrics` can't break an upload.
    }
  }

  return {
    counts,
    moments,
    report,
    /** Nothing is known of the moment when the recording had ended before. */
    noteStop(confirmedBytes: number | null): void {
      moments.stoppedMs = confirmedBytes === null ? null : elapsedMs()
      moments.confirmedBytesAtStop = confirmedBytes
      report('stopped')
    },
    countPut(sizeBytes: number, isStopped: boolean): void {
      counts.putAttempts += 1
      counts.attemptedPutBytes += sizeBytes
      // A put of 100 bytes before the stop and one of 50 after it give 150 attempted bytes, 50 of
      // them after the stop.
      if (isStopped) counts.postStopAttemptedPutBytes += sizeBytes
      // The first put alone gets past this, and its report already includes its own bytes.
      if (moments.firstPartStartedMs !== null) return
      moments.firstPartStartedMs = elapsedMs()
      report('first-part')
    },
  }
}
