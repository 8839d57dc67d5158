import { serverNowMs } from '@/platform/clock'
import type { NextVideoTask } from './next-video-task'
import { markOpening } from './opening-mark'
import { REWIND_THRESHOLD_SECONDS, standsAtStart, START_TOLERANCE_SECONDS, type PooledVideo } from './pooled-video'

const HOLD_MS = 1000
const LIFETIME_MS = 6000
const EXPIRY_MARGIN_MS = 500
const LEAST_BUFFERED_SECONDS = 0.1
const HAVE_CURRENT_DATA = 2

/** A card that is about to lose its video to another one. */
export interface ForegroundDeparture {
  /** Where the card keeps a video that isn't watched. */
  readonly root: HTMLElement
  /** Makes the card's surface give its video away. */
  readonly retire: () => void
  readonly task: Pick<NextVideoTask, 'feedItemId' | 'sourceUrl' | 'mediaId' | 'generation' | 'expiresAtMs'>
}

export interface ParkedVideo extends PooledVideo {
  /** Until then nothing else is prepared: people often swipe straight back. */
  readonly holdUntilMs: number
  checkRewound(): void
}

/** Whether the video is worth keeping for somebody who swipes back. */
export function canPark(video: HTMLVideoElement, { root, task }: ForegroundDeparture): boolean {
  if (!root.isConnected || video.error || !Number.isSafeInteger(task.generation)) return false
  if (!(task.expiresAtMs > serverNowMs() + EXPIRY_MARGIN_MS) || video.readyState < HAVE_CURRENT_DATA) return false
  const { buffered } = video
  if (buffered.length === 0) return false
  return buffered.start(0) <= START_TOLERANCE_SECONDS && buffered.end(0) > LEAST_BUFFERED_SECONDS
}

export function parkVideo(
  video: HTMLVideoElement,
  { root, task }: ForegroundDeparture,
  resource: number,
  onExpired: () => void,
): ParkedVideo {
  const expiresAtMs = Math.min(serverNowMs() + LIFETIME_MS, task.expiresAtMs)
  const parkedTask = { ...task, expiresAtMs }
  const lifetime = setTimeout(onExpired, expiresAtMs - serverNowMs())
  const holdUntilMs = serverNowMs() + HOLD_MS

  function checkRewound(): void {
    if (standsAtStart(video)) markOpening(video, parkedTask, root)
  }

  return {
    task: parkedTask,
    video,
    root,
    resource,
    isRetained: true,
    srcSetAtMs: 0,
    metadataAtMs: 0,
    holdUntilMs,
    checkRewound,
    isAtStart: () => root.isConnected && standsAtStart(video),
    detach() {
      clearTimeout(lifetime)
      video.removeEventListener('seeked', checkRewound)
    },
  }
}

/** Moves the video to its card's waiting place and winds it back, silent and unseen. May throw. */
export function settleParkedVideo({ video, root, checkRewound }: ParkedVideo): void {
  video.muted = true
  video.volume = 0
  video.pause()
  video.preload = 'metadata'
  video.style.opacity = '0'
  root.append(video)
  video.addEventListener('seeked', checkRewound)
  if (video.currentTime > REWIND_THRESHOLD_SECONDS) video.currentTime = 0
  else checkRewound()
}
