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

/** What the modules of the controller share. Each writes its own fields, and reads all. */
interface FieldsOf {
  controller: {
    items: readonly FeedItem[]
    player: PlayerSnapshot
    activeQuality: string | null
    isDisposed: boolean
  }
  activation: {
    activeIndex: number
    activeFeedItemId: string | null
    resourceAvailability: ResourceAvailability
    /** Somebody wants to watch, whether it plays already or not. */
    playbackRequested: boolean
    /** Grows whenever the stage is cleared: compare it after a wait. */
    activationGeneration: number
  }
  visibility: {
    isVisible: boolean
  }
  status: {
    descriptorState: DescriptorState
    message: string | null
    canRetry: boolean
  }
  place: {
    /** Shown while the player can't say where it is. */
    resumeProgress: ResumeProgress | null
    /** Waits for a player that can seek. */
    pendingSeekSeconds: number | null
  }
  gesture: {
    seekGestureActive: boolean
  }
  recovery: {
    network: PlaybackNetwork
    pendingRecovery: Recovery | null
  }
}
type Module = keyof FieldsOf
type AllFields = FieldsOf['controller'] &
  FieldsOf['activation'] &
  FieldsOf['visibility'] &
  FieldsOf['status'] &
  FieldsOf['place'] &
  FieldsOf['gesture'] &
  FieldsOf['recovery']

/** What all modules of the controller read. */
export type HomePlaybackState = Readonly<AllFields>

declare const writer: unique symbol
/** The state for the one module that writes these fields. It can't be made of another one: the controller hands it out. */
export type StateOf<Own extends Module> = HomePlaybackState & FieldsOf[Own] & { readonly [writer]: Own }

export const UNREQUESTED: DescriptorState = Object.freeze({ status: 'unrequested' })

export function createHomePlaybackState(player: PlayerSnapshot) {
  const state: AllFields = {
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
  return <Own extends Module>(_writer: Own) => state as StateOf<Own>
}
