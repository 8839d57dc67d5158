import type { DanmakuEvent, DanmakuRealtimeCursor } from './danmaku-records'

/** The video that danmaku belong to: an episode, or a video of its own. Exactly one of the two is given. */
export interface DanmakuTimelineIdentity {
  readonly releaseId: string
  readonly episodeId?: string
  readonly videoMediaId?: string
}

export interface DanmakuHistoryQuery extends DanmakuTimelineIdentity {
  readonly fromMs: number
  readonly toMs: number
  /** The `nextCursor` of the page before; null for the first page. */
  readonly cursor: string | null
  readonly limit?: number
  readonly capabilityToken?: string | null
}

/** Where the viewer was when the danmaku was sent. */
export type DanmakuSendPosition =
  | { readonly kind: 'episode' | 'video'; readonly playbackMs: number }
  | {
      readonly kind: 'home_preview'
      readonly bindingId: string
      readonly bindingRevision: number
      readonly previewPositionMs: number
    }

export interface VodDanmaku extends DanmakuTimelineIdentity {
  /** The server knows a repeated send by it. */
  readonly clientMessageId: string
  readonly position: DanmakuSendPosition
  readonly content: string
}

export interface DanmakuSubscription {
  readonly cursor: DanmakuRealtimeCursor
  readonly capabilityToken?: string | null
  onEvents(events: readonly DanmakuEvent[]): void
  /** The subscription has ended by itself. Reconnecting is up to the caller. */
  onDisconnect(): void
}
