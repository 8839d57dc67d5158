/*
 * Judges from a player snapshot whether playback is steady and whether it moves on at all. Both
 * need an observed first frame and no seek, neither in the player nor by gesture. Steadiness adds
 * the playing state and enough buffer, while moving on accepts buffering but needs a request to
 * play.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'

const STEADY_BUFFER_SECONDS = 3

export interface SteadinessFacts {
  readonly seekGestureActive: boolean
  readonly player: PlayerSnapshot
}

/** Whether the next seconds are loaded, or all that is left. */
export function hasBufferAhead(player: PlayerSnapshot): boolean {
  const { positionSeconds, durationSeconds, bufferedUntilSeconds } = player
  const remaining = Math.max(0, durationSeconds - positionSeconds)
  // A duration of 0 counts as unknown. The remaining time is then 0 as well, and using it would
  // let an empty buffer pass.
  const needed = durationSeconds > 0 ? Math.min(STEADY_BUFFER_SECONDS, remaining) : STEADY_BUFFER_SECONDS
  return Math.max(0, bufferedUntilSeconds - positionSeconds) >= needed
}

/** Only then may the network and the decoder be used for anything else. */
export function isPlaybackSteady(playback: SteadinessFacts | null | undefined): boolean {
  if (!playback || playback.seekGestureActive) return false
  const { player } = playback
  return player.state === 'playing' && player.firstFrameObserved && !player.isSeeking && hasBufferAhead(player)
}

export function isPlaybackAdvancing(playback: SteadinessFacts & { readonly playbackRequested: boolean }): boolean {
  const { player, playbackRequested, seekGestureActive } = playback
  const isMoving = player.state === 'playing' || player.state === 'buffering'
  return playbackRequested && !seekGestureActive && player.firstFrameObserved && !player.isSeeking && isMoving
}
