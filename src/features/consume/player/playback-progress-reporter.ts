/*
 * Sends the latest playback position at intervals and on flushes, with at most one request under
 * way. `trackPosition` only notes the place and starts the timer; `prepareReport` turns it into a
 * numbered report, and `send` delivers it. A report stays pending until it is accepted, outdated
 * or given up, so a repeat carries the same ids. Callers flush before `dispose`, because a flush
 * after it does nothing.
 */
import { randomBase36 } from '@/platform/random'
import { progressSequenceStore, type ProgressSequenceStore } from '../content/progress-sequence-store'

export interface PlaybackProgressReport {
  readonly releaseId: string
  /** The episode. */
  readonly componentId: string
  readonly positionSeconds: number
  readonly sequence: number
  readonly playbackSessionId: string
  /** Stays the same when the report is sent again. */
  readonly clientEventId: string
}

export interface PlaybackProgressOptions {
  releaseId: string
  componentId: string
  mediaGeneration: number
  /** True when the server has taken the report. */
  submit(report: PlaybackProgressReport): Promise<boolean>
  sequenceStore?: ProgressSequenceStore
  intervalMs?: number
  /** After so many failures a position is given up, until the viewer is somewhere else. */
  maxRetries?: number
}

export type FlushReason = 'interval' | 'pause' | 'ended' | 'background' | 'dispose'

interface PendingReport {
  readonly report: PlaybackProgressReport
  failures: number
}

export type PlaybackProgressReporter = ReturnType<typeof createPlaybackProgressReporter>

const createTimedId = (): string => `${Date.now().toString(36)}-${randomBase36(8)}`

/** Tells how far an episode was watched. There is one for each binding of an episode, and it sends one report at a time. */
export function createPlaybackProgressReporter(options: PlaybackProgressOptions) {
  const { releaseId, componentId, mediaGeneration, submit } = options
  const { sequenceStore = progressSequenceStore, intervalMs = 5000, maxRetries = 3 } = options
  // Shared by all bindings of the episode, so its numbers go on rising, while the session id below
  // is new for each reporter.
  const sequenceKey = `lumo.playback.progress.sequence.${releaseId}.${componentId}`
  const playbackSessionId = `pb-${releaseId}-${componentId}-g${mediaGeneration}-${createTimedId()}`

  let position = 0
  let isDirty = false
  let acknowledgedPosition = 0
  let submittedPosition = 0
  let abandonedPosition: number | undefined
  let pending: PendingReport | undefined
  let sending: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false

  // Acknowledged alone isn't enough. If 40 was accepted, 41 went out unanswered and the viewer is
  // back at 40, the server may hold 41, so 40 has to be sent again.
  const isUnreported = (): boolean => position !== acknowledgedPosition || position !== submittedPosition

  function dropOutdatedReport(): void {
    if (pending?.report.positionSeconds !== position) pending = undefined
  }

  function prepareReport(): void {
    // A number is drawn only for a new report; a pending one keeps its own through every retry.
    if (pending || !isDirty || position === abandonedPosition) return
    const sequence = sequenceStore.next(sequenceKey)
    const clientEventId = `pb-evt-${createTimedId()}`
    const report = { releaseId, componentId, positionSeconds: position, sequence, playbackSessionId, clientEventId }
    pending = { report, failures: 0 }
  }

  // Recomputes `isDirty` first, so that a place whose answer is still out counts as unreported.
  function prepareFlush(): void {
    isDirty = isUnreported()
    dropOutdatedReport()
    prepareReport()
  }

  function send(): Promise<void> {
    // A second caller gets the promise of the delivery under way and starts none of its own.
    if (!sending && pending) sending = deliver(pending).finally(() => (sending = undefined))
    return sending ?? Promise.resolve()
  }

  async function deliver(sent: PendingReport): Promise<void> {
    const { positionSeconds } = sent.report
    submittedPosition = positionSeconds
    // Calling `submit` inside `then` turns even a synchronous throw into a refusal.
    const isAccepted = await Promise.resolve(sent.report)
      .then(submit)
      .catch(() => false)
    if (isAccepted) acknowledgedPosition = positionSeconds
    // The acknowledgement above counts in any case, as a last flush reads it after `dispose`. The
    // rest is skipped when a newer place has replaced this report, so that its answer can't clear
    // the newer one.
    if (isDisposed || pending !== sent) return
    if (isAccepted) {
      pending = undefined
      isDirty = position !== acknowledgedPosition
      return
    }
    sent.failures += 1
    if (sent.failures < maxRetries) return
    // With `maxRetries` 3 the third failure ends here, and this place is not reported again until
    // the position changes.
    abandonedPosition = positionSeconds
    pending = undefined
  }

  function startTimer(): void {
    if (!isDisposed) timer ??= setTimeout(reportInterval, intervalMs)
  }

  function reportInterval(): void {
    timer = undefined
    prepareReport()
    // The next interval starts only after the answer, so a slow server is not asked in the
    // meantime.
    if (pending) void send().then(startTimer)
    else startTimer()
  }

  return {
    releaseId,
    componentId,
    playbackSessionId,

    trackPosition(positionSeconds: number): void {
      if (isDisposed || !Number.isFinite(positionSeconds) || positionSeconds < 0) return
      if (positionSeconds !== position) abandonedPosition = undefined
      position = positionSeconds
      isDirty = true
      dropOutdatedReport()
      startTimer()
    },

    /** Settles when what it sent has been answered. A last flush goes on after `dispose`. */
    async flush(reason: FlushReason): Promise<void> {
      if (isDisposed) return
      prepareFlush()
      const isLast = reason === 'ended' || reason === 'dispose'
      if (!isLast || !sending) return send()

      // Kept aside because `dispose` may clear `pending` during the wait.
      const flushed = { position, report: pending }
      await sending
      // Nothing follows if the viewer has moved on, the awaited report was accepted for this very
      // place, or the place was given up.
      if (position !== flushed.position || !isUnreported() || position === abandonedPosition) return
      pending ??= flushed.report
      prepareFlush()
      await send()
    },

    dispose(): void {
      // A request under way is not cancelled, and a last flush that is already waiting still sends
      // its report.
      isDisposed = true
      clearTimeout(timer)
      pending = undefined
    },
  }
}
