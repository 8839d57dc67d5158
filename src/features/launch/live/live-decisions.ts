import { watch, type ShallowRef } from 'vue'
import { serverNowMs } from '@/platform/clock'
import type { PremiereLiveRuntime } from '../live-runtime'
import { createDecisionLoop } from './decision-loop'
import { createFilmSource } from './film-source'
import { createPlaybackFollower } from './follow-playback'
import { createLiveOutlook, factsOf } from './live-outlook'
import type { LiveSessionState } from './live-session'
import { CHANGE_MS, overdueMoment } from './live-values'
import { nextLookMs, planPlayback } from './playback-plan'
import type { PremiereStagePlayer } from './stage-player'

interface DecisionOptions {
  state: Readonly<ShallowRef<LiveSessionState>>
  player: PremiereStagePlayer
  canPlayMedia: () => boolean
  runtime: () => PremiereLiveRuntime | null
}

/** Reads all facts whenever one of them changes, says what should be, and makes the player do it. */
export function createLiveDecisions({ state, player, canPlayMedia, runtime }: DecisionOptions) {
  const outlook = createLiveOutlook()
  const films = createFilmSource(runtime, ask)
  const follower = createPlaybackFollower({ player, films })
  const loop = createDecisionLoop(decide)
  /** Before that the clock may have slept or been set. Nothing is played, and no scene ends. */
  let isServerHeard = false
  let lastHeardMs: number | undefined
  let refreshedFor: string | null = null
  let filmReportedAtMs = 0

  function ask(): void {
    loop.ask()
  }

  function decide(): number | null {
    if (isServerHeard) lastHeardMs = serverNowMs()
    const nowMs = lastHeardMs ?? serverNowMs()
    const facts = factsOf(state.value, player.snapshot.value, filmReportedAtMs, canPlayMedia())
    outlook.look(facts, player.snapshot.value, nowMs)
    if (!isServerHeard) return null
    const waitMs = follower.follow(planPlayback(facts, nowMs)) ?? Infinity
    films.lookAhead(state.value, nowMs)
    refreshIfOverdue(nowMs)
    const changeMs = (nextLookMs(facts, nowMs) ?? Infinity) + CHANGE_MS
    const nextMs = Math.min(waitMs, changeMs)
    return Number.isFinite(nextMs) ? nextMs : null
  }

  function refreshIfOverdue(nowMs: number): void {
    const moment = overdueMoment(state.value, nowMs)
    if (!moment || moment === refreshedFor) return
    refreshedFor = moment
    void runtime()?.refreshSnapshotNow()
  }

  const stopWatching = watch(
    player.snapshot,
    () => {
      filmReportedAtMs = serverNowMs()
      ask()
    },
    { flush: 'sync' },
  )

  function reset(): void {
    loop.stop()
    isServerHeard = false
    refreshedFor = null
    films.reset()
    follower.stop()
    // The player's last change has asked for a decision that nobody needs any more.
    loop.stop()
  }

  return {
    outlook,
    ask,
    reset,
    hearServer: () => void (isServerHeard = true),
    takeTap(): void {
      if (!player.snapshot.value.isTapAwaited) return
      follower.takeTap()
      ask()
    },
    /** At once, however often it was tried. */
    beginFilmAgain(): void {
      follower.stop()
      ask()
    },
    dispose(): void {
      stopWatching()
      reset()
    },
  }
}
