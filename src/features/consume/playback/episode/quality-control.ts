/*
 * Swaps the source of the current episode. arm and cancel run a timer whose end leads to a step
 * down, while reselect chooses again at once. Both ways meet in moveTo, which logs the change and
 * binds the new source at the given position.
 */
import type { PlaybackSource } from '../../content/playback-descriptor'
import { chooseSource } from './episode-playback-rules'
import type { EpisodePlaybackCore } from './episode-playback-types'
import { nextLowerSource } from './episode-source'

const SUSTAINED_BUFFERING_MS = 1500

export type QualityControl = ReturnType<typeof createQualityControl>

/** Steps down once when the network can't keep up, and chooses anew when it changes. */
export function createQualityControl(core: EpisodePlaybackCore) {
  const { state, log } = core
  let timer: ReturnType<typeof setTimeout> | undefined
  let hasSteppedDown = false

  function cancel(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function arm(): void {
    // A running timer is left alone, so repeated calls don't push the step down further away.
    if (state.isDisposed || hasSteppedDown || timer !== undefined || state.seekGestureActive) return
    if (!state.descriptor || !state.source) return
    timer = setTimeout(stepDown, SUSTAINED_BUFFERING_MS)
  }

  function stepDown(): void {
    timer = undefined
    const { player, descriptor, source } = state
    // The state is checked again because it may have changed since arm. Without a first picture
    // there is no step down.
    if (player.state !== 'buffering' || !player.firstFrameObserved || player.isSeeking || hasSteppedDown) return
    const lower = descriptor && source && nextLowerSource(descriptor, source)
    if (!lower) return
    // Set only once a lower source is found, so an attempt at the lowest quality doesn't use up
    // the step.
    hasSteppedDown = true
    moveTo(lower, 'quality-downgrade', 'sustained-buffering', Math.max(0, player.positionSeconds))
  }

  function reselect(): void {
    const { descriptor, source, player } = state
    if (!descriptor || !source || !['preparing', 'playing', 'buffering'].includes(player.state)) return
    const next = chooseSource(state, descriptor)
    // The same quality is no reason to bind again and interrupt the video.
    if (!next || next.quality === source.quality) return
    moveTo(next, 'network-change', 'network-change', core.resumePosition())
  }

  function moveTo(
    next: PlaybackSource,
    stallEndReason: string,
    reason: 'sustained-buffering' | 'network-change',
    positionSeconds: number,
  ): void {
    const { descriptor, source, player } = state
    if (!descriptor || !source) return
    // The reason must be set before the new source is bound, since binding can end the stall.
    if (player.state === 'buffering') log.setStallEndReason(stallEndReason)
    log.writeQualityChange(descriptor, [source.quality, next.quality], positionSeconds, reason)
    core.bindSource(descriptor, next, positionSeconds)
  }

  return {
    arm,
    cancel,
    reselect,
    /** Each episode may step down once. */
    reset(): void {
      cancel()
      hasSteppedDown = false
    },
  }
}
