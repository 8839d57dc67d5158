import type { SourceOptions } from '@/platform/video-source'

/** Where a player stands. "disposed" is final; "failed" lasts until the next binding. */
export type PlayerState =
  | 'idle'
  | 'preparing'
  | 'ready'
  | 'playing'
  | 'paused'
  | 'buffering'
  | 'ended'
  | 'failed'
  | 'disposed'

/** What a player shows of itself. A new record for every change. */
export interface PlayerSnapshot {
  readonly state: PlayerState
  readonly mediaId: string | null
  /** The version of the media as the server numbers it. */
  readonly mediaGeneration: number | null
  /** Grows by one with every binding and never goes back. */
  readonly generation: number
  readonly firstFrameObserved: boolean
  readonly positionSeconds: number
  /** 0 while unknown. */
  readonly durationSeconds: number
  readonly bufferedUntilSeconds: number
  readonly isSeeking: boolean
  /** Counts accepted progress over the player's whole life. */
  readonly progressSequence: number
  /** Also of a paused video, which then waits for the tap that its phone wants. */
  readonly failureCode: string | null
}

export interface PixelSize {
  readonly width: number
  readonly height: number
}

export interface PlayerBindingRequest {
  readonly mediaId: string
  readonly sourceUrl: string
  readonly sourceSize?: PixelSize
  readonly mediaGeneration: number
  /** When the signed address ends. */
  readonly expiresAt?: string
  readonly sourceOptions?: SourceOptions
}

export interface PlayerBinding extends PlayerBindingRequest {
  readonly generation: number
}

/** Which binding an event belongs to. */
export interface BindingIdentity {
  readonly mediaId: string
  readonly generation: number
}

export interface PlaybackProgress {
  readonly positionSeconds: number
  readonly durationSeconds: number
  readonly bufferedUntilSeconds: number
}

export type SurfaceReport =
  | { readonly type: 'ready' | 'playing' | 'paused' | 'ended' }
  | { readonly type: 'buffering'; readonly positionSeconds?: number }
  | { readonly type: 'failed'; readonly code: string; readonly positionSeconds?: number }
  | ({ readonly type: 'progress' } & PlaybackProgress)
  | { readonly type: 'seeked'; readonly positionSeconds: number }
  | { readonly type: 'first-frame'; readonly positionSeconds: number }

export type SurfaceEvent = SurfaceReport & BindingIdentity

/** Turns a player's commands into actions on a video surface, and the surface's reports into events. */
export interface PlayerAdapter {
  /** Shows the source on a new surface. May throw. */
  bind(binding: PlayerBinding): void
  unbind(): void
  play(): void
  pause(): void
  seek(positionSeconds: number, playFromThere?: boolean): void
  dispose(): void
  subscribe(listener: (event: SurfaceEvent) => void): () => void
}
