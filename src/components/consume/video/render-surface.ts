/*
 * Describes what passes between the component and the module that shows its video. The component
 * sets a surface, a command and a rate; the module answers with transitions, diagnostics, the
 * first visible frame and video events. Command and rate name their surface by its id, so they can
 * be matched in whatever order they arrive.
 */
import type { SourceOptions } from '@/platform/video-source'
import type { BindingIdentity, PixelSize, PlaybackProgress } from '../player-types'
import type { NumberedSurfaceCommand } from '../surface-commands'
import type { FirstVisibleFrameReport } from '../video-surface'

/** A surface as plain data, and where its video is to be shown. */
export interface RenderSurface extends BindingIdentity {
  /**
   * An id and not an element: the root may not be in the page yet when the surface arrives.
   */
  readonly mountRootId: string
  /** Whether videos are taken from the page's pool and given back to it. */
  readonly experimentalPrepare: boolean
  readonly surfaceId: string
  /**
   * When it is empty, no video is bound and the error html5_missing_source is told.
   */
  readonly sourceUrl: string
  readonly sourceSize?: PixelSize
  readonly posterUrl: string
  readonly expiresAt: string | null
  readonly sourceOptions?: SourceOptions
  readonly mediaGeneration: number
  readonly boundAtMs: number
  readonly boundAtUnixMs: number
  readonly timeOriginMs: number
  readonly preloadMode: 'auto' | 'metadata'
  readonly fit: 'cover' | 'contain'
}

export interface RenderRate {
  readonly surfaceId: string
  readonly rate: number
}

export type RenderVideoReport =
  | { readonly type: 'ready' | 'play' | 'pause' | 'ended' }
  | { readonly type: 'error'; readonly code: string; readonly positionSeconds?: number }
  | ({ readonly type: 'size' } & PixelSize)
  | ({
      readonly type: 'waiting' | 'timeupdate' | 'durationchange' | 'seeked' | 'frame-presented'
    } & PlaybackProgress)

/**
 * The identity lets the receiver tell a late event of a former surface from one of the present
 * surface.
 */
export type RenderVideoEvent = RenderVideoReport & BindingIdentity

export interface RenderDiagnostic extends BindingIdentity {
  readonly stage: string
  /**
   * Each stage may add facts of its own, as missing-source does with readyState.
   */
  readonly [field: string]: unknown
}

/** What the component sets. */
export interface HomeVideoWatched {
  surfaceState: RenderSurface | null
  commandState: NumberedSurfaceCommand | null
  rateState: RenderRate | null
}

/** What the module tells. */
export interface HomeVideoCalls {
  handleRenderSurfaceTransition: Readonly<Record<string, unknown>>
  handleRenderBridgeDiagnostic: RenderDiagnostic
  handleRenderFirstVisibleFrame: FirstVisibleFrameReport
  handleRenderVideoEvent: RenderVideoEvent
}
