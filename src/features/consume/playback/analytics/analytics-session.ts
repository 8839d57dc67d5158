/*
 * Turns the player's reports into numbered snapshots of one viewing. observe works out what a
 * report changes, follows failure and end, then adds watched time, and uploads only when a field
 * changed or a milestone passed. suspend sends time not told yet, and finish adds the reason for
 * the end. The flags, the milestone and the latest snapshot live in the closure, and each new
 * snapshot is made by change.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { monotonicNowMs } from '@/platform/clock'
import type { AnalyticsSnapshot, EndReason } from './analytics-snapshot'
import { createWatchedTime, MAX_DURATION_MS } from './watched-time'

const FIRST_MILESTONE_MS = 3000
const MILESTONE_MS = 15_000

export type AnalyticsSession = ReturnType<typeof createAnalyticsSession>

const capped = (milliseconds: number): number => Math.min(Math.max(0, milliseconds), MAX_DURATION_MS)

/** One viewing of one video. Each change of it goes out as a whole new snapshot. */
export function createAnalyticsSession(
  first: AnalyticsSnapshot,
  activatedAtMs: number,
  upload: (snapshot: AnalyticsSnapshot) => void,
) {
  let snapshot = first
  let nextMilestoneMs = FIRST_MILESTONE_MS
  let hasFailed = false
  let isAtEnd = false
  const watched = createWatchedTime()
  const watchedMs = (): number => capped(Math.floor(watched.totalMs()))

  function change(changes: Partial<AnalyticsSnapshot>): void {
    // watched_ms comes last so that each snapshot carries the time counted up to now, whatever
    // caused it.
    snapshot = { ...snapshot, ...changes, sequence: snapshot.sequence + 1, watched_ms: watchedMs() }
    upload(snapshot)
  }

  function followState(state: PlayerSnapshot['state'], hasFirstFrame: boolean): void {
    if (state === 'failed') hasFailed = true
    if (state === 'playing') hasFailed = isAtEnd = false
    if (state === 'ended' && hasFirstFrame) isAtEnd = true
  }

  function passesMilestone(): boolean {
    if (watched.totalMs() < nextMilestoneMs) return false
    // Jumps to the next multiple of 15 seconds above the total: 3000 gives 15000, and 47000 gives
    // 60000 with no catching up on those between.
    nextMilestoneMs = MILESTONE_MS * (Math.floor(watched.totalMs() / MILESTONE_MS) + 1)
    return true
  }

  return {
    snapshot: () => snapshot,
    change,
    markFailed: () => void (hasFailed = true),

    observe(player: PlayerSnapshot, isHeld: boolean): void {
      const nowMs = monotonicNowMs()
      const durationMs = Number.isFinite(player.durationSeconds) ? capped(Math.round(1000 * player.durationSeconds)) : 0
      const sinceActivationMs = Math.round(nowMs - activatedAtMs)
      const changes: Partial<AnalyticsSnapshot> = {}
      if (durationMs > 0 && durationMs !== snapshot.duration_ms) changes.duration_ms = durationMs
      const isFirstFrame = player.firstFrameObserved && snapshot.first_frame_ms === null
      if (isFirstFrame && Number.isFinite(sinceActivationMs)) changes.first_frame_ms = capped(sinceActivationMs)
      const hasFirstFrame = (changes.first_frame_ms ?? snapshot.first_frame_ms) !== null

      followState(player.state, hasFirstFrame)
      const moment = { nowMs, isSeeking: isHeld || player.isSeeking, durationMs }
      if (hasFirstFrame && watched.observe(player, moment) && !snapshot.completed) changes.completed = true
      // The milestone is asked first so that it moves on even when a changed field already causes
      // the upload.
      if (passesMilestone() || Object.keys(changes).length > 0) change(changes)
    },

    suspend(): void {
      watched.interrupt()
      if (watchedMs() > snapshot.watched_ms) change({})
    },

    finish(reason: EndReason): void {
      // A failure that no later playing state has cleared outweighs whatever reason is given.
      change({ end_reason: hasFailed ? 'error' : endReasonOf(reason) })
    },
  }

  function endReasonOf(reason: EndReason): EndReason {
    if (reason === 'ended' && snapshot.first_frame_ms === null) return 'exit'
    // Leaving after the end is told as ended, but a swipe stays a swipe.
    return reason === 'exit' && isAtEnd ? 'ended' : reason
  }
}
