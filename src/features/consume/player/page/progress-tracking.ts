import type { PlayerSnapshot } from '@/components/consume/player-types'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import {
  createQualificationTracker,
  submitConsumptionQualification,
  type QualificationTracker,
} from '../../content/consumption-qualification'
import { createPlaybackProgressReporter, type PlaybackProgressReporter } from '../playback-progress-reporter'
import { submitPlaybackProgress } from '../submit-playback-progress'
import { createWatchedTimeAccumulator } from './watched-time-accumulator'

const COUNTED_AFTER_MS = 3000

export type ProgressTracking = ReturnType<typeof createProgressTracking>

/** Tells the server how far the viewer is, and when an episode was watched for long enough to count. */
export function createProgressTracking() {
  /** The server keeps no places for guests. */
  let reporter: PlaybackProgressReporter | undefined
  let tracker: QualificationTracker | undefined
  let watched: ReturnType<typeof createWatchedTimeAccumulator> | undefined
  /** The last words on the episode before. Nothing about the next one may overtake them. */
  let lastFlush: Promise<unknown> | undefined

  function createReporter(releaseId: string, componentId: string, mediaGeneration: number): PlaybackProgressReporter {
    const before = lastFlush
    const isCurrent = captureSessionCurrency()
    return createPlaybackProgressReporter({
      releaseId,
      componentId,
      mediaGeneration,
      async submit(report) {
        await before
        return isCurrent() && submitPlaybackProgress(report)
      },
    })
  }

  function startCounting(releaseId: string, componentId: string): void {
    if (tracker?.releaseId === releaseId && tracker.componentId === componentId) return
    tracker?.dispose()
    const own = createQualificationTracker({
      releaseId,
      componentId,
      thresholdMs: COUNTED_AFTER_MS,
      submit: submitConsumptionQualification,
    })
    tracker = own
    // A server that can't take it now is asked again after as much more.
    watched = createWatchedTimeAccumulator(COUNTED_AFTER_MS, (watchedMs) => void own.observe(watchedMs))
  }

  return {
    /** Called with every binding of an episode. */
    start(releaseId: string, componentId: string, mediaGeneration: number): void {
      reporter?.dispose()
      reporter = hasConsumerSession() ? createReporter(releaseId, componentId, mediaGeneration) : undefined
      startCounting(releaseId, componentId)
    },

    observe(player: PlayerSnapshot, hasJustEnded: boolean): void {
      watched?.observe(player)
      if (!reporter) return
      if (player.state === 'ended' && !hasJustEnded) return
      if (player.positionSeconds > 0) reporter.trackPosition(player.positionSeconds)
      if (player.state === 'paused') void reporter.flush('pause')
      if (hasJustEnded) lastFlush = reporter.flush('ended')
    },

    hide: () => void reporter?.flush('background'),

    dispose(): void {
      if (reporter) {
        lastFlush = Promise.all([lastFlush, reporter.flush('dispose')])
        reporter.dispose()
      }
      tracker?.dispose()
      reporter = undefined
      tracker = undefined
      watched = undefined
    },
  }
}
