import { monotonicNowMs } from '@/platform/clock'
import { createFilmTiming } from './film-timing'
import type { createFilmSource } from './film-source'
import type { PlaybackPlan } from './playback-plan'
import type { PremiereStagePlayer } from './stage-player'

/** A film that shows nothing for so long is begun anew, with a new address. */
const STUCK_MS = 10_000
const REBIND_MS = 5000
const NUDGE_MS = 1000

const MISSING = { item: 'premiere_playback_descriptor_missing', stitched: 'premiere_stitched_manifest_unavailable' }
const BROKEN_STATES = ['failed', 'audio-failed', 'unavailable']
const PAUSED_STATES = ['paused', 'audio-paused']

interface FollowerOptions {
  player: PremiereStagePlayer
  films: Pick<ReturnType<typeof createFilmSource>, 'take'>
}

/** Makes the player do what the plan says. */
export function createPlaybackFollower({ player, films }: FollowerOptions) {
  const timing = createFilmTiming()
  let bound: { key: string; atMs: number } | null = null
  /** Since when there was no moving picture. */
  let stillSinceMs: number | null = null
  let nudgedAtMs = -Infinity
  /** Somebody has touched the screen, and a film waits for that. */
  let hasTap = false

  function begin(plan: PlaybackPlan): null {
    hasTap = false
    timing.forget()
    const startAtSeconds = timing.beginStart(plan.second)
    const source = films.take(plan, startAtSeconds === 0)
    if (source === undefined) {
      if (bound?.key !== plan.key) stop()
      return null
    }
    bound = { key: plan.key, atMs: monotonicNowMs() }
    stillSinceMs = bound.atMs
    if (source) player.bind(plan.film, source, startAtSeconds)
    else player.bindNothing(plan.film, MISSING[plan.source])
    return null
  }

  function stop(): void {
    if (bound) player.unbind()
    bound = null
    timing.forget()
  }

  function correct(second: number): void {
    const target = timing.beginCorrection(second, player.snapshot.value.positionSeconds)
    if (target !== null) player.seek(target)
  }

  /** Where everybody is by now. */
  function startWithTap(second: number): void {
    hasTap = false
    stillSinceMs = monotonicNowMs()
    player.seek(timing.beginStart(second))
  }

  function nudge(): void {
    if (monotonicNowMs() - nudgedAtMs < NUDGE_MS) return
    nudgedAtMs = monotonicNowMs()
    player.play()
  }

  return {
    stop,
    takeTap: () => void (hasTap = true),
    /** Tells in how many milliseconds it wants to look again; null if the film will say so itself. */
    follow(plan: PlaybackPlan | null): number | null {
      if (!plan) {
        stop()
        return null
      }
      if (bound?.key !== plan.key) return begin(plan)
      const { state, firstFrameObserved, isTapAwaited } = player.snapshot.value
      if (firstFrameObserved && (state === 'playing' || state === 'audio-playing')) {
        stillSinceMs = null
        timing.notePicture()
        correct(plan.second)
        return null
      }
      if (state === 'ended' || state === 'audio-ended') return null
      // The phone would refuse the next start as well, and that of a film that is bound anew.
      if (isTapAwaited) {
        if (hasTap) startWithTap(plan.second)
        return null
      }
      const nowMs = monotonicNowMs()
      stillSinceMs ??= nowMs
      const untilStuckMs = BROKEN_STATES.includes(state) ? 0 : stillSinceMs + STUCK_MS - nowMs
      const waitMs = Math.max(untilStuckMs, bound.atMs + REBIND_MS - nowMs)
      if (waitMs <= 0) return begin(plan)
      // Nobody stops a premiere: it was a call, or a key on the phone's earphones.
      if (PAUSED_STATES.includes(state)) nudge()
      return waitMs
    },
  }
}
