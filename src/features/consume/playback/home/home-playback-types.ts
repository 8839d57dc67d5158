import type { PlayerController } from '@/components/consume/player-controller'
import type { PlayerAdapter, PlayerBindingRequest, PlayerSnapshot } from '@/components/consume/player-types'
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { DescriptorState, PlaybackEligibility, PlaybackNetwork } from '../playback-eligibility'
import type { PlaybackTimers } from '../playback-timers'
import type { HomePlaybackState, Recovery, ResumeProgress } from './home-playback-state'
import type { PlaybackPlace } from './playback-place'
import type { PlaybackStatus } from './playback-status'
import type { PreloadPolicy, PreloadPoster, ResourceWindowSnapshot } from './resource-window'

export interface RefreshOptions {
  /** The server refused the old address: an answer with the same one is of no use. */
  readonly rejectedAddress: boolean
  /** False once nobody waits for the answer. Asked before every request. */
  canRequest(): boolean
}

/** What `refreshDescriptor` throws when another try may help: it found no network, or nothing to play for now. */
export class HomePreviewDescriptorError extends Error {
  constructor(options?: ErrorOptions) {
    super('Home preview descriptor request failed due to a network error', options)
  }
}

export type PreviewEndDecision = 'replay' | 'stay' | 'navigate'

export interface HomePlaybackOptions extends Partial<PlaybackTimers> {
  adapter: PlayerAdapter
  /** "app" on the phone. */
  host: string
  autoplay?: boolean
  refreshDescriptor?: (
    item: FeedContentItem,
    previous: PlaybackDescriptor,
    options?: RefreshOptions,
  ) => Promise<PlaybackDescriptor | null>
  /** Renews the right to watch a preview that is playing. */
  renewWatchDescriptor?: (item: FeedContentItem) => Promise<PlaybackDescriptor | 'access-denied' | null>
  resolveDescriptor?: (item: FeedContentItem) => PlaybackDescriptor | null
  onPreviewEnded?: (snapshot: HomePlaybackSnapshot) => PreviewEndDecision | undefined
  /** Runs its action once the surface that was just bound is in place. */
  afterSurfaceMounted?: (action: () => void) => void
  preloadPolicy?: PreloadPolicy
  preloadPoster?: PreloadPoster
  isPreloadBudgetConstrained?: () => boolean
}

export interface HomePlaybackSnapshot {
  readonly autoplay: boolean
  readonly activeIndex: number
  readonly activeFeedItemId: string | null
  readonly activeQuality: string | null
  readonly eligibility: PlaybackEligibility
  readonly descriptorState: DescriptorState
  readonly player: PlayerSnapshot
  /** Shown while the player is bound anew. */
  readonly resumeProgress: ResumeProgress | null
  readonly canSeek: boolean
  readonly canToggleWhileWaiting: boolean
  readonly playbackRequested: boolean
  readonly showLoading: boolean
  /** The request may hang. The video still plays as soon as it comes. */
  readonly isLoadingLong: boolean
  readonly message: string | null
  readonly canRetry: boolean
  readonly seekGestureActive: boolean
  readonly resourceWindow: ResourceWindowSnapshot
}

export type RefreshMode = 'automatic' | 'manual' | 'reconnect'

/** What one module of the controller may ask of the others. */
export interface HomePlaybackCore {
  readonly state: HomePlaybackState
  readonly options: HomePlaybackOptions
  readonly timers: PlaybackTimers
  readonly player: PlayerController
  publish(): void
  eligibility(): PlaybackEligibility
  bindPlayer(request: PlayerBindingRequest, quality: string): void
  unbindPlayer(): void
  readonly status: PlaybackStatus
  readonly place: PlaybackPlace
  readonly activation: Activation
  /** Ends a drag without a target. */
  readonly gesture: { drop(): void }
  readonly recovery: PlaybackRecovery
  readonly refresh: DescriptorRefresh
}

export interface Activation {
  activateAt(index: number, isRequested: boolean, progress?: ResumeProgress | null, recovery?: Recovery | null): void
  bind(item: FeedContentItem, descriptor: PlaybackDescriptor, clockMs?: number): void
  /** Nothing plays any more, and nothing that was begun for the entry counts. */
  clearStage(isRequested: boolean, progress?: ResumeProgress | null): void
  setRequested(isRequested: boolean): void
}

export interface PlaybackRecovery {
  /** How often the network was lost. */
  readonly disconnectSequence: number
  /** A video that breaks is loaded once more by itself, and after this call once again. */
  allowAnotherTry(): void
  clear(): void
  /** Tries this after a moment, or when the network returns. */
  wait(recovery: Recovery): void
  /** True when a recovery began. */
  attempt(): boolean
  /** True when the video will be loaded again by itself. */
  takeFailure(snapshot: PlayerSnapshot): boolean
  setNetwork(network: PlaybackNetwork): void
}

/** One of the two: a new address, or why there is none. */
export interface RefreshAnswer {
  readonly descriptor?: PlaybackDescriptor
  readonly error?: unknown
}

export interface InFlightRefresh {
  readonly owner: 'active' | 'prefetch'
  readonly disconnectSequence: number
  readonly afterReconnect: boolean
  readonly previous: PlaybackDescriptor
  /** Nothing when the entry was forgotten meanwhile. */
  readonly answer: Promise<RefreshAnswer | undefined>
}

export interface DescriptorRefresh {
  /** Descriptors that replaced those of the feed, by entry. */
  readonly descriptors: Map<string, PlaybackDescriptor>
  forgetSource(): void
  /** Forgets all that is known of an entry. */
  forget(feedItemId: string): void
  previousOfRunning(feedItemId: string): PlaybackDescriptor | undefined
  refreshActive(mode: RefreshMode, previous?: PlaybackDescriptor): void
  ensureDescriptor(item: FeedContentItem): Promise<PlaybackDescriptor | null>
}
