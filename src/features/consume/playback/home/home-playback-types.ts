import type { PlayerController } from '@/components/consume/player-controller'
import type { PlayerAdapter, PlayerSnapshot } from '@/components/consume/player-types'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { DescriptorState, PlaybackEligibility, PlaybackNetwork } from '../playback-eligibility'
import type { PlaybackTimers } from '../playback-timers'
import type { PreloadPolicy, PreloadPoster, ResourceWindowSnapshot } from './resource-window'

export interface RefreshOptions {
  /** The server refused the old address: an answer with the same one is of no use. */
  readonly rejectedAddress: boolean
  /** False once nobody waits for the answer. Asked before every request. */
  canRequest(): boolean
}

/** What `refreshDescriptor` throws when the request found no network. */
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
  /** The server's clock in ms; null while it isn't known. */
  watchTime?: () => number | null
  resolveDescriptor?: (item: FeedContentItem) => PlaybackDescriptor | null
  onPreviewEnded?: (snapshot: HomePlaybackSnapshot) => PreviewEndDecision | undefined
  now?: () => number
  /** Runs its action once the surface that was just bound is in place. */
  afterSurfaceMounted?: (action: () => void) => void
  preloadPolicy?: PreloadPolicy
  preloadPoster?: PreloadPoster
  isPreloadBudgetConstrained?: () => boolean
}

export interface ResumeProgress {
  readonly positionSeconds: number
  readonly durationSeconds: number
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

/** A way back to playing that waits for the network. */
export type Recovery =
  | { readonly kind: 'player' }
  | { readonly kind: 'descriptor'; readonly previous: PlaybackDescriptor }

/** What the modules of the controller share. Only they change it. */
export interface HomePlaybackState {
  items: readonly FeedItem[]
  activeIndex: number
  activeFeedItemId: string | null
  activeQuality: string | null
  eligibility: PlaybackEligibility
  descriptorState: DescriptorState
  player: PlayerSnapshot
  resumeProgress: ResumeProgress | null
  /** Waits for a player that can seek. */
  pendingSeekSeconds: number | null
  playbackRequested: boolean
  seekGestureActive: boolean
  resumeAfterSeek: boolean
  message: string | null
  canRetry: boolean
  network: PlaybackNetwork
  pendingRecovery: Recovery | null
  /** Grows with every activation, hide and end: compare it after a wait. */
  activationGeneration: number
  isVisible: boolean
  isDisposed: boolean
}

export type RefreshMode = 'automatic' | 'manual' | 'reconnect'

/** What one module of the controller may ask of the others. */
export interface HomePlaybackCore {
  readonly state: HomePlaybackState
  readonly options: HomePlaybackOptions
  readonly timers: PlaybackTimers
  readonly player: PlayerController
  publish(): void
  /** Previews that may be watched for a time are judged by the server's clock. */
  clockFor(descriptor: PlaybackDescriptor): number
  currentProgress(): ResumeProgress
  unbindPlayer(): void
  bindActiveDescriptor(
    item: FeedContentItem,
    descriptor: PlaybackDescriptor,
    activationGeneration: number,
    clockMs?: number,
  ): void
  activateAt(index: number, isRequested: boolean, progress?: ResumeProgress | null, recovery?: Recovery | null): void
  readonly recovery: PlaybackRecovery
  readonly refresh: DescriptorRefresh
}

export interface PlaybackRecovery {
  /** How often the network was lost. */
  readonly disconnectSequence: number
  /** One automatic try per activation. */
  isPlayerAttempted: boolean
  clear(): void
  schedule(): void
  /** True when a recovery began. */
  attempt(): boolean
  setNetwork(network: PlaybackNetwork): void
}

export interface InFlightRefresh {
  readonly token: number
  readonly owner: 'active' | 'prefetch'
  readonly disconnectSequence: number
  readonly afterReconnect: boolean
  readonly previous: PlaybackDescriptor
  readonly promise: Promise<PlaybackDescriptor | null>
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
