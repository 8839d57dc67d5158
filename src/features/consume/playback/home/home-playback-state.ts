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

/** What the modules of the controller share. Each field is written by the one module that stands above it. */
interface HomePlaybackFields {
  // home-playback-controller
  items: readonly FeedItem[]
  player: PlayerSnapshot
  activeQuality: string | null
  isDisposed: boolean

  // activation
  activeIndex: number
  activeFeedItemId: string | null
  resourceAvailability: ResourceAvailability
  /** Somebody wants to watch, whether it plays already or not. */
  playbackRequested: boolean
  /** Grows whenever the stage is cleared: compare it after a wait. */
  activationGeneration: number

  // playback-visibility
  isVisible: boolean

  // playback-status
  descriptorState: DescriptorState
  message: string | null
  canRetry: boolean

  // playback-place
  /** Shown while the player can't say where it is. */
  resumeProgress: ResumeProgress | null
  /** Waits for a player that can seek. */
  pendingSeekSeconds: number | null

  // seek-gesture
  seekGestureActive: boolean

  // playback-recovery
  network: PlaybackNetwork
  pendingRecovery: Recovery | null
}

/** What all modules of the controller read. */
export type HomePlaybackState = Readonly<HomePlaybackFields>

export const UNREQUESTED: DescriptorState = Object.freeze({ status: 'unrequested' })

/** The state as one module sees it: it writes the fields that it names, and reads all others. */
export type StateOf<Own extends keyof HomePlaybackFields> = HomePlaybackState & Pick<HomePlaybackFields, Own>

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
