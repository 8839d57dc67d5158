import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { FeedItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { DescriptorState, PlaybackNetwork, ResourceAvailability } from '../playback-eligibility'

export interface ResumeProgress {
  readonly positionSeconds: number
  readonly durationSeconds: number
}

/** A way back to playing that waits for the network. */
export type Recovery =
  | { readonly kind: 'player' }
  | { readonly kind: 'descriptor'; readonly previous: PlaybackDescriptor }

/** What all modules of the controller read. Each field is written by the one module that stands above it. */
export interface HomePlaybackState {
  // home-playback-controller
  readonly items: readonly FeedItem[]
  readonly player: PlayerSnapshot
  readonly activeQuality: string | null
  readonly isDisposed: boolean

  // activation
  readonly activeIndex: number
  readonly activeFeedItemId: string | null
  readonly resourceAvailability: ResourceAvailability
  /** Somebody wants to watch, whether it plays already or not. */
  readonly playbackRequested: boolean
  /** Grows whenever the stage is cleared: compare it after a wait. */
  readonly activationGeneration: number

  // playback-visibility
  readonly isVisible: boolean

  // playback-status
  readonly descriptorState: DescriptorState
  readonly message: string | null
  readonly canRetry: boolean

  // playback-place
  /** Shown while the player can't say where it is. */
  readonly resumeProgress: ResumeProgress | null
  /** Waits for a player that can seek. */
  readonly pendingSeekSeconds: number | null

  // seek-gesture
  readonly seekGestureActive: boolean

  // playback-recovery
  readonly network: PlaybackNetwork
  readonly pendingRecovery: Recovery | null
}

export const UNREQUESTED: DescriptorState = Object.freeze({ status: 'unrequested' })

/** The state as one module sees it: it writes the fields that it names, and reads all others. */
export type StateOf<Own extends keyof HomePlaybackState> = HomePlaybackState & {
  -readonly [Field in Own]: HomePlaybackState[Field]
}

export function createHomePlaybackState(player: PlayerSnapshot): HomePlaybackState {
  return {
    items: [],
    player,
    activeQuality: null,
    isDisposed: false,
    activeIndex: 0,
    activeFeedItemId: null,
    resourceAvailability: 'unavailable',
    playbackRequested: false,
    activationGeneration: 0,
    isVisible: true,
    descriptorState: UNREQUESTED,
    message: null,
    canRetry: false,
    resumeProgress: null,
    pendingSeekSeconds: null,
    seekGestureActive: false,
    network: 'online',
    pendingRecovery: null,
  }
}
