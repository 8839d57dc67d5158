import type { PlayerController } from '@/components/consume/player-controller'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { PlaybackDescriptor, PlaybackSource } from '../../content/playback-descriptor'
import type { DescriptorState, PlaybackEligibility } from '../playback-eligibility'
import type { ConnectionClass } from './episode-source'
import type { EpisodeVideoLog } from './episode-video-log'

export interface EpisodePlaybackOptions {
  /** "app" on the phone. */
  host: string
  /** Whether a native player shows the episode in place of the surface. */
  nativeEntryActive?: () => boolean
  /** Without it a descriptor is used until it ends. */
  refreshDescriptor?: (current: PlaybackDescriptor) => Promise<PlaybackDescriptor | null | undefined>
  initialConnection?: ConnectionClass
}

export interface EpisodePlaybackSnapshot {
  /** False only when somebody left while the next episode was to go on by itself. */
  readonly autoplay: boolean
  readonly playbackRequested: boolean
  readonly eligibility: PlaybackEligibility
  readonly descriptorState: DescriptorState
  readonly player: PlayerSnapshot
  readonly message: string | null
  readonly canRetry: boolean
  readonly canSeek: boolean
  readonly showLoading: boolean
  /** The same, once it has lasted a second. */
  readonly showLoadingFeedback: boolean
  readonly posterUrl: string | null
  readonly seekGestureActive: boolean
}

/** What the modules of the controller share. Only they change it. */
export interface EpisodePlaybackState {
  eligibility: PlaybackEligibility
  descriptorState: DescriptorState
  player: PlayerSnapshot
  descriptor: PlaybackDescriptor | null
  source: PlaybackSource | null
  readonly surfaceId: string | null
  connection: ConnectionClass
  /** Playing that goes on from one episode into the next, until somebody leaves. */
  carriedOver: 'none' | 'pending' | 'cancelled'
  playbackRequested: boolean
  isPageVisible: boolean
  isAppVisible: boolean
  /** Something lies over the whole page, such as a list of friends. */
  isCovered: boolean
  seekGestureActive: boolean
  resumeAfterSeek: boolean
  replaysFromStart: boolean
  /** The app itself keeps the video from playing, because these addresses have ended. */
  heldBack: PlaybackDescriptor | null
  /** Where to go on once the player can seek. */
  pendingResumeSeconds: number | null
  canRetry: boolean
  /** Once per episode; a second refusal is the viewer's to answer. */
  hasRefreshedAfterFailure: boolean
  isDisposed: boolean
}

/** What one module of the controller may ask of the others. */
export interface EpisodePlaybackCore {
  readonly state: EpisodePlaybackState
  readonly options: EpisodePlaybackOptions
  readonly player: PlayerController
  readonly log: EpisodeVideoLog
  publish(): void
  isSeen(): boolean
  canPlay(descriptor: PlaybackDescriptor): boolean
  bindSource(descriptor: PlaybackDescriptor, source: PlaybackSource, positionSeconds: number): void
  /** Plays or pauses, as the viewer wants it and can see it. */
  synchronize(): void
  /** Where playback goes on when the source changes. */
  resumePosition(): number
}
