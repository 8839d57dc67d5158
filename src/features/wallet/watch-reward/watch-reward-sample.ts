import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { PlaybackPurpose, WatchGrant } from '@/features/consume/content/playback-descriptor'
import type { DescriptorState } from '@/features/consume/playback/playback-eligibility'

/** Where a viewer is in a video that may earn points. */
export interface WatchRewardSample {
  readonly releaseId: string
  readonly episodeId: string
  readonly mediaId: string
  readonly generation: number
  /** The player's binding: a video that is bound anew starts a new record. */
  readonly bindingId: number
  readonly grant: WatchGrant
  readonly expiresAtMs: number
  readonly positionSeconds: number
  /** Whether the viewer is really watching. */
  readonly active: boolean
}

export interface WatchRewardQuestion {
  releaseId: string
  episodeId: string | null
  purpose: PlaybackPurpose
  descriptorState: DescriptorState
  player: PlayerSnapshot
  isWatching: boolean
}

/** Null when what plays now earns nothing. */
export function watchRewardGrant(question: WatchRewardQuestion): WatchRewardSample | null {
  const { releaseId, episodeId, purpose, descriptorState, player, isWatching } = question
  const descriptor = descriptorOf(descriptorState)
  if (!descriptor?.watchGrant || !episodeId || descriptor.episodeId !== episodeId) return null
  const { mediaId, generation, watchGrant, expiresAt } = descriptor
  const isBound = player.mediaId === mediaId && player.mediaGeneration === generation
  if (descriptor.purpose !== purpose || !isBound) return null
  return {
    releaseId,
    episodeId,
    mediaId,
    generation,
    bindingId: player.generation,
    grant: watchGrant,
    expiresAtMs: Date.parse(expiresAt),
    positionSeconds: player.positionSeconds,
    active: isWatching && player.state === 'playing' && player.firstFrameObserved && !player.isSeeking,
  }
}

function descriptorOf(state: DescriptorState) {
  if (state.status === 'available') return state.descriptor
  return state.status === 'refreshing' ? state.previous : undefined
}
