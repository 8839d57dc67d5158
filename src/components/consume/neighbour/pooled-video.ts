import { clearVideoSource } from '@/platform/video-source'
import type { NextVideoTask } from './next-video-task'

/** A frame counts as the opening one up to this time. */
export const START_TOLERANCE_SECONDS = 0.05
/** Beyond it a video has to be wound back. */
export const REWIND_THRESHOLD_SECONDS = 0.001
const HAVE_CURRENT_DATA = 2

/** A video that nobody watches at the moment, kept in a neighbouring card. */
export interface PooledVideo {
  readonly task: Omit<NextVideoTask, 'targetRootId'>
  readonly video: HTMLVideoElement
  /** The element of the card that it lies in. */
  readonly root: HTMLElement
  readonly resource: number
  /** It was watched a moment ago. */
  readonly isRetained: boolean
  readonly srcSetAtMs: number
  readonly metadataAtMs: number
  /** Whether it shows its beginning. */
  isAtStart(): boolean
  /** Stops everything that belongs to its time in the pool. */
  detach(): void
}

export function standsAtStart(video: HTMLVideoElement): boolean {
  return !video.seeking && video.readyState >= HAVE_CURRENT_DATA && video.currentTime <= START_TOLERANCE_SECONDS
}

/** Frees what a browser holds for a video; taking it out of the page alone doesn't. */
export function releaseVideo(video: HTMLVideoElement): void {
  try {
    video.muted = true
    video.pause()
    clearVideoSource(video)
  } catch {
    // It was not playable any more.
  }
  video.remove()
}

export function countDecodedFrames(video: HTMLVideoElement): number {
  return video.getVideoPlaybackQuality?.().totalVideoFrames ?? 0
}
