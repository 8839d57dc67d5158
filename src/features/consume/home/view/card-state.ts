import { isTapAwaited } from '@/components/consume/player-states'
import { classifyAspect } from '@/lib/aspect'
import type { FeedContentItem } from '../../content/feed-item'
import type { VideoFit } from '../../player/poster-fits'
import type { AdjacentVideoTask } from '../../playback/home/adjacent-task'
import type { ResumeProgress } from '../../playback/home/home-playback-state'
import type { HomePlaybackSnapshot } from '../../playback/home/home-playback-types'
import { pickPlaybackSource } from '../../playback/playback-source'
import type { HomeScreenProps } from './home-screen-types'

/** Whether the card at this place is the one whose video the player holds. */
export function isOnStage({ activeIndex, playback }: HomeScreenProps, { feedItemId }: FeedContentItem, index: number) {
  return index === activeIndex && playback.activeFeedItemId === feedItemId
}

export function hasVideoFailed(props: HomeScreenProps, item: FeedContentItem, index: number): boolean {
  const { message, showLoading } = props.playback
  // A story may have no video at all. Then nothing is missing.
  const hasVideo = item.publicContentCard.contentKind !== 'novel' || item.previewPlayback !== null
  return isOnStage(props, item, index) && hasVideo && Boolean(message) && !showLoading
}

/** What lies over a card instead of its video. Without words of its own the video is only late, or there. */
export function videoProblemOf(props: HomeScreenProps, item: FeedContentItem, index: number) {
  if (hasVideoFailed(props, item, index)) return { message: '视频无法播放', canRetry: false }
  const isLate = isOnStage(props, item, index) && props.playback.isLoadingLong
  return isLate ? { message: '加载时间较长，请检查网络', canRetry: true } : null
}

/** The large button on a video that somebody has stopped. A video that only takes its time shows none. */
export function isPausedPlayVisible(props: HomeScreenProps, item: FeedContentItem, index: number): boolean {
  if (!isOnStage(props, item, index)) return false
  const { canToggleWhileWaiting, playbackRequested, autoplay, showLoading, message, seekGestureActive, player } =
    props.playback
  if (canToggleWhileWaiting) return !playbackRequested
  if (autoplay && playbackRequested && !player.firstFrameObserved && !isTapAwaited(player)) return false
  if (showLoading || message || seekGestureActive) return false
  if (player.state === 'ended') return !playbackRequested
  if (player.isSeeking) return false
  return player.state === 'paused' || (player.state === 'ready' && !playbackRequested)
}

/** How far the video is. While a new address is on its way the player doesn't know, and the viewer's own place counts. */
export function shownProgressOf({ player, resumeProgress }: HomePlaybackSnapshot): ResumeProgress {
  return {
    positionSeconds: resumeProgress?.positionSeconds ?? player.positionSeconds,
    durationSeconds: player.durationSeconds || (resumeProgress?.durationSeconds ?? 0),
  }
}

export function fitOf(props: HomeScreenProps, item: FeedContentItem, index: number): VideoFit {
  if (!props.reserveVideoBottom) return 'contain'
  if (isOnStage(props, item, index) && props.surface) return props.videoFit ?? 'contain'
  const remembered = props.posterFitFor(item.feedItemId)
  if (remembered) return remembered
  const source = item.previewPlayback ? pickPlaybackSource(item.previewPlayback) : undefined
  return classifyAspect(source).orientation === 'portrait' ? 'cover' : 'contain'
}

/** The picture that a neighbouring card shows before its video. The one whose video is prepared has it from there. */
export function frameTaskOf(
  { previousFrameTask, nextFrameTask }: HomeScreenProps,
  { feedItemId }: FeedContentItem,
  preparedId: string | undefined,
): AdjacentVideoTask | null {
  if (preparedId === feedItemId) return null
  return [previousFrameTask, nextFrameTask].find((task) => task?.feedItemId === feedItemId) ?? null
}

const THEMES = ['purple', 'blue', 'warm', 'gold'] as const

/** The light in which a card stands where its video doesn't fill it. */
export const themeOf = (index: number): (typeof THEMES)[number] => THEMES[index % THEMES.length] ?? 'purple'
