/*
 * Turns the session facts and the server's clock into refs that a page can watch. `factsOf` joins
 * the session state and the player's report into one record, and `look` works out the refs from
 * it. The last display phase is an input to the next one, so the refs carry over between looks
 * until `reset` puts back their first values.
 */
import { shallowRef } from 'vue'
import type { ScreeningProgress, StagePlayerSnapshot } from './live-controller-types'
import { playbackKeyOf, type LiveSessionState } from './live-session'
import { screeningProgressOf } from './live-values'
import { clipSeenAt, displayPhaseOf, isTailOn, sceneOf, type DisplayPhase, type EveningFacts } from './playback-plan'
import type { LiveScene } from './scenes'

/** What follows from the facts for all to see. */
export function createLiveOutlook() {
  const scene = shallowRef<LiveScene>('unavailable')
  const displayPhase = shallowRef<DisplayPhase>('theater')
  const isTail = shallowRef(false)
  const clip = shallowRef<string | null>(null)
  const progress = shallowRef<ScreeningProgress | null>(null)

  return {
    scene,
    displayPhase,
    isTail,
    /** Another name for each clip. */
    clip,
    progress,
    look(facts: EveningFacts, film: StagePlayerSnapshot, serverNowMs: number): void {
      scene.value = sceneOf(facts, serverNowMs)
      clip.value = clipSeenAt(facts.state, serverNowMs)
      displayPhase.value = displayPhaseOf(facts, serverNowMs, displayPhase.value)
      isTail.value = isTailOn(facts, serverNowMs)
      // Needs the tail settled just above: during it the count follows the film's own position,
      // otherwise the server's clock.
      const next = screeningProgressOf(facts.state, serverNowMs, isTail.value ? film : null)
      // Elapsed time comes in whole seconds, so several looks within one second wake no watcher.
      if (next?.elapsedSeconds !== progress.value?.elapsedSeconds) progress.value = next
    },
    /** Nobody is there any more, or somebody else. */
    reset(): void {
      scene.value = 'unavailable'
      displayPhase.value = 'theater'
      isTail.value = false
      clip.value = null
      progress.value = null
    },
  }
}

export function factsOf(
  state: LiveSessionState,
  { identity, state: playing, positionSeconds, firstFrameObserved }: StagePlayerSnapshot,
  reportedAtMs: number,
  canPlayMedia: boolean,
): EveningFacts {
  // No identity gives no key; otherwise a new media generation alone makes another key.
  const key = identity && playbackKeyOf(identity)
  return { state, canPlayMedia, film: { key, state: playing, positionSeconds, firstFrameObserved, reportedAtMs } }
}
