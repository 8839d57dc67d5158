import type { FeedItem } from '../../content/feed-item'
import type { DanmakuTimelineIdentity, DanmakuSendPosition } from '../../danmaku/danmaku-requests'

/** What the danmaku of an entry belong to: a part of an episode, or a video of its own. */
export interface HomeDanmakuTarget {
  /** Another key means another binding. */
  readonly key: string
  /** Names the video for a draft that waits for a sign-in. */
  readonly scopeKey: string
  readonly releaseId: string
  readonly timeline: DanmakuTimelineIdentity
  /** Where the preview begins on the timeline. */
  readonly startMs: number
  positionAt(playerMs: number): DanmakuSendPosition
}

export function danmakuTargetOf(item: FeedItem | undefined): HomeDanmakuTarget | null {
  if (item?.itemType !== 'content') return null
  const { feedItemId, releaseId, danmakuTimeline: part, videoDanmaku: video } = item
  if (part) {
    const { bindingId, bindingRevision, episodeId, episodeStartMs } = part
    return {
      key: `${feedItemId}:episode:${bindingId}:${bindingRevision}`,
      scopeKey: `home:episode:${[releaseId, episodeId, bindingId, bindingRevision].join(':')}`,
      releaseId,
      timeline: { releaseId, episodeId },
      startMs: episodeStartMs,
      positionAt: (previewPositionMs) => ({ kind: 'home_preview', bindingId, bindingRevision, previewPositionMs }),
    }
  }
  if (!video) return null
  const { mediaId: videoMediaId } = video
  return {
    key: `${feedItemId}:video:${releaseId}:${videoMediaId}`,
    scopeKey: `home:video:${releaseId}:${videoMediaId}`,
    releaseId,
    timeline: { releaseId, videoMediaId },
    startMs: 0,
    positionAt: (playbackMs) => ({ kind: 'video', playbackMs }),
  }
}
