import { shallowReactive, shallowRef } from 'vue'
import type { SessionLease } from '@/api/session-holder'
import type { EngagementKind } from '../../content/engagement-cache'
import type { PublicContentCard } from '../../content/public-content-card'
import type { DanmakuViewState } from '../../danmaku/use-episode-danmaku'
import type { HomePlaybackHandoff } from '../../playback/analytics/home-playback-handoff'
import type { ActivationTime } from '../../playback/analytics/playback-analytics'
import { releaseEntryVideoToken, type EntryVideo } from '../../playback/entry-video/entry-warmup'
import type { AccessLease } from '../../playback/episode/episode-descriptor-source'
import type { EpisodePlayback } from '../../playback/episode/episode-playback'
import type { EpisodePlayerModel } from '../episode-player-model'
import type { EpisodePlayerRequest } from '../episode-player-model'

/** Null: nobody knows yet. */
export interface EngagementFlag {
  readonly isOn: boolean | null
  /** A change ended without anybody knowing how. */
  readonly isUnconfirmed: boolean
}

export const UNKNOWN_ENGAGEMENT: EngagementFlag = Object.freeze({ isOn: null, isUnconfirmed: false })

/** An upright picture fills the screen, as its video does. */
export interface EntryPicture {
  readonly url: string
  readonly isUpright: boolean
}

/** What the page shows. */
export function createPlayerPageView() {
  return {
    /** Absent while nothing is known of the work. */
    model: shallowRef<EpisodePlayerModel | null>(null),
    card: shallowRef<PublicContentCard | null>(null),
    filingNumber: shallowRef<string | null>(null),
    /** What the feed showed of the episode that the page was opened with, until that has a picture of its own. */
    entryPicture: shallowRef<EntryPicture | null>(null),
    isCleanMode: shallowRef(false),
    /** False on sample data, where nothing plays. */
    isReady: shallowRef(false),
    isVisible: shallowRef(true),
    isSignedIn: shallowRef(false),
    engagement: shallowReactive<Record<EngagementKind, EngagementFlag>>({
      like: UNKNOWN_ENGAGEMENT,
      favorite: UNKNOWN_ENGAGEMENT,
    }),
    /** What has been tapped and waits for the server. */
    pendingEngagement: shallowReactive(new Set<EngagementKind>()),
    /** The episode that was picked in the selector: the cards jump to it. */
    jumpTargetId: shallowRef<string | null>(null),
    /** The native player that shows the first episode. */
    entryVideo: shallowRef<EntryVideo | null>(null),

    isShareOpen: shallowRef(false),
    isSelectorOpen: shallowRef(false),
    isCommentsOpen: shallowRef(false),
    focusCommentId: shallowRef(''),
  }
}

export type PlayerPageView = ReturnType<typeof createPlayerPageView>

export interface ResumePoint {
  readonly releaseId: string
  readonly episodeId: string
  readonly positionMs: number
}

/** What the next viewing is recorded as, once it plays. */
export interface PendingActivation {
  readonly releaseId: string
  readonly episodeId: string
  mediaId: string | null
  startedAt: ActivationTime | null
}

/** What the modules of the page remember between them. Nothing of it is drawn. */
export function createPlayerPageMemory(lease: SessionLease) {
  return {
    releaseId: '',
    episodeId: '',
    /** Grows with every load; answers to an older one are dropped. */
    generation: 0,
    isUnloaded: false,
    isEnteredFromHome: false,
    /** Comes with a shared link, and counts in minor mode only. */
    shareToken: null as string | null,
    /** Opens the comments once the work is known. */
    pendingCommentId: '',
    isDanmakuBound: false,
    lease,
    /** The session in which the work was last open to the viewer. */
    accessLease: null as SessionLease | null,
    access: null as AccessLease | null,
    resume: null as ResumePoint | null,
    /** Names the native player that the feed holds ready for this page. */
    offeredVideoToken: '',
    /** Plays once nothing covers the player. */
    nextEpisodeId: null as string | null,
    homeHandoff: null as HomePlaybackHandoff | null,
    activation: null as PendingActivation | null,
  }
}

export type PlayerPageMemory = ReturnType<typeof createPlayerPageMemory>

export interface LoadOptions {
  /** The episode before has just ended. */
  continuePlayback?: boolean
  homeEntryTapAt?: number
  entryVideoToken?: string
}

export interface EpisodeDanmaku {
  readonly state: { readonly value: DanmakuViewState }
  bind(releaseId: string, episodeId: string): void
  unbind(): void
  closeComposer(): void
}

/** What one module of the page may ask of the others. */
export interface PlayerPageCore {
  readonly view: PlayerPageView
  readonly memory: PlayerPageMemory
  readonly playback: EpisodePlayback
  readonly danmaku: EpisodeDanmaku
  readonly isLandscape: () => boolean
  buildModel(request: Omit<EpisodePlayerRequest, 'host'>): EpisodePlayerModel
  load(releaseId: string, episodeId: string, options?: LoadOptions): Promise<void>
  /** Loads what is open now again. */
  reload(): void
  /** Starts anew when somebody else is signed in by now. */
  checkSession(reloads: boolean): void
  openComments(focusCommentId?: string): void
  closeComments(): void
}

/** The phone's own player ends, also when it never came to be seen. */
export function dropEntryVideo({ entryVideo }: PlayerPageView): void {
  const { token } = entryVideo.value ?? {}
  entryVideo.value = null
  if (token) releaseEntryVideoToken(token)
}

/** The episode goes on from here when it is loaded again. */
export function keepPlace({ memory, playback }: Pick<PlayerPageCore, 'memory' | 'playback'>): void {
  const { releaseId, episodeId } = memory
  const positionMs = Math.round(1000 * playback.snapshot.value.player.positionSeconds)
  if (releaseId && episodeId && positionMs > 0) memory.resume = { releaseId, episodeId, positionMs }
}
