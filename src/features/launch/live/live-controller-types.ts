import type { Ref, ShallowRef } from 'vue'
import type { NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import type { VideoSurface } from '@/components/consume/video-surface'
import type { DanmakuViewState } from '@/features/consume/danmaku/use-episode-danmaku'
import type { PremiereLiveAdapter } from './live-adapter'
import type { LiveCommandResult } from './live-commands'
import type { LiveRole, LiveSessionState } from './live-session'
import type { ProgramMediaIdentity } from './media-source-decode'
import type { DisplayPhase } from './playback-plan'
import type { LiveScene } from './scenes'

type Shown<T> = Readonly<Ref<T>>
type ShownWhole<T> = Readonly<ShallowRef<T>>

/** What the address of a premiere's page tells. */
export interface PremierePageQuery {
  premiereId?: string
  releaseId?: string
  role?: string
}

/** "preview" connects nothing; with `visualSeed` it looks connected, so that screens can be shown on samples. */
export interface LiveComposition {
  kind: 'production' | 'preview'
  visualSeed?: boolean
}

/** A film or a sound, as the stage plays it. */
export interface StagePlayerSnapshot {
  /** The film that is bound, in its version. */
  readonly identity: ProgramMediaIdentity | null
  readonly audioBound: boolean
  readonly state:
    | 'idle'
    | 'preparing'
    | 'ready'
    | 'playing'
    | 'paused'
    | 'buffering'
    | 'ended'
    | 'failed'
    | 'unavailable'
    | 'audio-ready'
    | 'audio-playing'
    | 'audio-paused'
    | 'audio-buffering'
    | 'audio-ended'
    | 'audio-failed'
  readonly positionSeconds: number
  readonly durationSeconds: number
  /** The picture that people see is the one they came for, not the film's beginning. */
  readonly firstFrameObserved: boolean
  readonly unavailableReason: string | null
  /** The phone doesn't start the film without a tap. */
  readonly isTapAwaited: boolean
}

export interface LiveCommentEntry {
  readonly id: string
  readonly sequence: number
  readonly label: string
  readonly avatarUrl: string | null
  readonly content: string
}

/** What the author has put over the whole film. */
export interface CreatorBroadcast {
  readonly id: string
  readonly content: string
}

export type PremiereDanmakuState = DanmakuViewState

export interface ScreeningProgress {
  readonly totalSeconds: number
  readonly elapsedSeconds: number
}

export interface PremiereLiveControllerOptions {
  requestedRole: LiveRole
  surfaceIdPrefix: string
  /** False while a speech has the room. */
  canPlayMedia?: () => boolean
  composition?: LiveComposition
  /** The road to the server; by default that of the signed-in person. */
  getAdapter?: () => PremiereLiveAdapter | null
}

/** Follows one premiere at a time, and shows all that is known of it. Each value is replaced as a whole. */
export interface PremiereLiveController {
  readonly state: ShownWhole<LiveSessionState>
  readonly surface: ShownWhole<VideoSurface | null>
  readonly surfaceCommand: ShownWhole<NumberedSurfaceCommand | null>
  /** Changes several times a second: read single values of it through a `computed`. */
  readonly playerSnapshot: ShownWhole<StagePlayerSnapshot>
  readonly visualFixture: Shown<boolean>
  readonly displayRole: Shown<LiveRole>
  /** Things can be sent while it is "interactive". */
  readonly displayPhase: Shown<DisplayPhase>
  readonly connected: Shown<boolean>
  readonly stitchedPlaybackEnded: Shown<boolean>
  readonly screeningTailActive: Shown<boolean>
  readonly screeningProgress: Shown<ScreeningProgress | null>
  readonly scene: Shown<LiveScene>
  readonly sceneUrl: Shown<string | null>
  readonly mediaKind: Shown<'video' | 'audio' | 'none'>
  readonly mediaMessage: Shown<string | null>
  readonly danmakuState: ShownWhole<PremiereDanmakuState>
  /** The newest 50, oldest first. */
  readonly commentStream: ShownWhole<readonly LiveCommentEntry[]>
  readonly creatorBroadcast: ShownWhole<CreatorBroadcast | null>

  /** These three are read anew each time: don't take them out of the record. */
  readonly premiereId: string
  readonly releaseId: string
  readonly requestedRole: LiveRole
  readCreditsOffsetSeconds(): number

  /** Shows at once what another page has just read; false if that says too little. */
  primeAuthoritativeState(state: LiveSessionState): boolean
  /** Without a query it goes on with the premiere of the last one. */
  bootstrap(query?: PremierePageQuery): Promise<void>
  refreshPresentation(): Promise<void>
  /** To be called when `canPlayMedia` answers differently. */
  syncPresentationPlayback(): void
  retryPlayback(): Promise<void>
  /** Somebody has touched the screen: a film that waits for it begins. */
  takeTap(): void
  suspend(keepComments?: boolean): void
  resetAccount(): void
  setComposition(composition: LiveComposition): void
  dispose(): void

  submitComment(text: string): Promise<LiveCommandResult>
  danmakuEnable(): void
  danmakuDisable(): void
  danmakuCompose(): void
  danmakuCloseComposer(): void
  danmakuUpdateDraft(text: string): void
  danmakuSubmit(content: string, keepsTypedDraft?: boolean): Promise<void>
  danmakuExpired(renderId: string): void
}
