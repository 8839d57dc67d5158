import type { SourceOptions } from '@/platform/video-source'
import type { BindingIdentity, PixelSize, PlaybackProgress } from './player-types'
import type { VideoErrorEvent } from './video-error-code'

/** What a view shows for one binding. It is replaced with the binding, never changed. */
export interface VideoSurface extends BindingIdentity {
  readonly surfaceId: string
  readonly sourceUrl: string
  readonly sourceSize?: PixelSize
  readonly mediaGeneration: number
  readonly expiresAt?: string
  readonly sourceOptions?: SourceOptions
  readonly boundAtMs: number
  readonly boundAtUnixMs: number
  /** Lets the view relate its own clock to the one that read `boundAtMs`. */
  readonly timeOriginMs: number
  readonly handlers: SurfaceHandlers
}

/** A view reports through these, for as long as it likes: each knows which binding it belongs to. */
export interface SurfaceHandlers {
  ready(): void
  play(): void
  pause(): void
  waiting(positionSeconds?: unknown): void
  ended(): void
  error(event: VideoErrorEvent, positionSeconds?: number): void
  timeUpdate(event: ProgressEvent): void
  durationChange(event: ProgressEvent): void
  seeked(event: ProgressEvent): void
  framePresented(positionSeconds: number): void
  firstVisibleFrame(report: FirstVisibleFrameReport): void
}

/** Seconds, as platforms report them: any of them can be missing or no number. */
export interface ProgressEvent {
  readonly detail?: { readonly currentTime?: unknown; readonly duration?: unknown; readonly bufferedUntil?: unknown }
}

/** When the first picture of a binding could be seen, and what led there. 0 stands for an unknown time. */
export interface FirstVisibleFrameReport extends BindingIdentity {
  readonly surfaceId: string
  readonly boundAtMs: number
  readonly boundAtUnixMs: number
  readonly logicTimeOriginMs: number
  readonly renderTimeOriginMs: number
  readonly surfaceReceivedAtMs: number
  readonly surfaceReceivedAtUnixMs: number
  readonly srcSetAtMs: number
  readonly metadataAtMs: number
  readonly playingAtMs: number
  readonly firstVisibleAtMs: number
  readonly firstVisibleAtUnixMs: number
  readonly revealConfirmedAtMs: number
  /** How the frame was noticed, such as "video-frame-callback". */
  readonly frameSignal: string
  readonly frameCallbackSupported?: boolean
  readonly framePresentationAtMs?: number
  readonly frameDecodeMs?: number
}

export function readProgressDetail({ detail }: ProgressEvent): PlaybackProgress {
  const positionSeconds = secondsOf(detail?.currentTime)
  return {
    positionSeconds,
    durationSeconds: secondsOf(detail?.duration),
    bufferedUntilSeconds: Math.max(positionSeconds, secondsOf(detail?.bufferedUntil)),
  }
}

function secondsOf(value: unknown): number {
  const seconds = Number(value)
  return Number.isFinite(seconds) && seconds > 0 ? seconds : 0
}
