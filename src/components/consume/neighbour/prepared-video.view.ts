/*
 * Brings one hidden video from an empty element to a paused opening picture, and reports each step
 * through the given callbacks. Loading starts when the decode queue gives the turn; metadata then
 * starts playback, the first frame stops it, and a rewind follows where needed. The stage moves
 * from warming over rewinding to ready and never back, and the event handlers check it to ignore
 * what comes too late. The owner must call detach, whether the video is taken or dropped.
 */
import { serverNowMs } from '@/platform/clock'
import { setVideoSource } from '@/platform/video-source'
import type { DecodeQueue } from './decode-queue'
import type { NextVideoTask } from './next-video-task'
import { markOpening } from './opening-mark'
import { countDecodedFrames, REWIND_THRESHOLD_SECONDS, START_TOLERANCE_SECONDS, type PooledVideo } from './pooled-video'

const DEFAULT_PRELOAD_SECONDS = 5
const DEFAULT_TIMEOUT_MS = 2500
const ENVIRONMENT_CHECK_MS = 100
const HAVE_CURRENT_DATA = 2

type Frame = Pick<VideoFrameCallbackMetadata, 'mediaTime'>

interface PreparationOptions {
  task: NextVideoTask
  root: HTMLElement
  resource: number
  queue: DecodeQueue
  isEnvironmentGood: () => boolean
  record: (stage: string, fields?: Record<string, unknown>) => void
  onFailed: (reason: string) => void
}

/**
 * Loads a neighbour's video, plays it unseen up to its first frame, winds it back and shows its opening picture. Then it
 * loads some seconds and waits to be taken.
 */
export function prepareVideo(options: PreparationOptions): PooledVideo {
  const { task, root, record, onFailed } = options
  // A preload time that is missing, zero, negative or not a number falls back to the default.
  const preloadSeconds = Number(task.preloadTime) > 0 ? Number(task.preloadTime) : DEFAULT_PRELOAD_SECONDS
  const srcSetAtMs = performance.now()
  const video = createHiddenVideo(options.resource)
  const hasFrameCallbacks = 'requestVideoFrameCallback' in video
  // One abort removes all listeners. That matters because the pool's failure handler empties
  // whatever is in its prepared slot, so an old video must not report into a newer one's time.
  const listening = new AbortController()
  let stage: 'warming' | 'rewinding' | 'ready' = 'warming'
  let metadataAtMs = 0
  let frameRequest: number | undefined
  let lateFrame: Frame | undefined
  let isBufferFull = false
  let deadline: ReturnType<typeof setTimeout> | undefined

  const on = (type: keyof HTMLVideoElementEventMap, listener: () => void): void =>
    video.addEventListener(type, listener, { signal: listening.signal })
  on('loadedmetadata', takeMetadata)
  on('seeked', takeSeeked)
  on('progress', checkBuffer)
  on('error', () => onFailed('media-error'))
  if (!hasFrameCallbacks) {
    for (const type of ['loadeddata', 'canplay', 'resize', 'timeupdate'] as const) on(type, checkPicture)
  }
  root.append(video)
  // This also runs while the video waits for its turn to decode, when no deadline is set yet.
  const watch = setInterval(() => {
    if (!options.isEnvironmentGood() || !root.isConnected || serverNowMs() >= task.expiresAtMs) onFailed('environment')
  }, ENVIRONMENT_CHECK_MS)
  const releaseDecode = options.queue.acquire(startDecoding)

  function startDecoding(): void {
    // The frame is requested before the source is set, so that the first one can't be missed.
    if (hasFrameCallbacks) requestFrame()
    deadline = setTimeout(() => {
      record('not-prepared', { phase: stage, decodedFrames: countDecodedFrames(video), readyState: video.readyState })
      onFailed('prepare-deadline')
    }, task.prepareTimeoutMs ?? DEFAULT_TIMEOUT_MS)
    setVideoSource(video, task.sourceUrl)
    record('prepare-start')
  }

  function requestFrame(): void {
    frameRequest = video.requestVideoFrameCallback((_now, frame) => {
      // A request serves a single frame. Clearing the number tells takeSeeked and detach that none
      // is pending.
      frameRequest = undefined
      takeFrame(frame)
    })
  }

  function takeMetadata(): void {
    metadataAtMs = performance.now()
    record('metadata', { readyState: video.readyState })
    if (stage !== 'warming') return
    video.play().catch((error: unknown) => {
      // The pause at the first frame often comes before the start is confirmed.
      const isAborted = error instanceof DOMException && error.name === 'AbortError'
      if (stage === 'warming' && !isAborted && !listening.signal.aborted) onFailed('prepare-play-rejected')
    })
  }

  function takeFrame(frame: Frame): void {
    const { mediaTime } = frame
    const { currentTime } = video
    record('frame', { phase: stage, mediaTime, currentTime, decodedFrames: countDecodedFrames(video) })
    if (stage === 'rewinding') return offer(frame)
    if (stage !== 'warming') return
    stopAtFrame()
    // Only the pause tells how far the video has come.
    if (video.currentTime === 0 && mediaTime <= START_TOLERANCE_SECONDS) return offer(frame)
    // Requested before the seek, so that the frame which the rewind brings is caught.
    requestFrame()
    video.currentTime = 0
  }

  function stopAtFrame(): void {
    video.pause()
    stage = 'rewinding'
  }

  function takeSeeked(): void {
    record('rewound', { currentTime: video.currentTime, decodedFrames: countDecodedFrames(video) })
    if (stage !== 'rewinding') return
    if (!hasFrameCallbacks) return checkPicture()
    // The frame can be there before the seek says that it is done.
    if (lateFrame) offer(lateFrame)
    // The frame at hand didn't do, so another one is awaited unless a request is still open.
    if (stage === 'rewinding' && frameRequest === undefined) requestFrame()
  }

  /** Where nobody tells of frames, the video's own state has to do. */
  function checkPicture(): void {
    if (stage === 'ready' || video.seeking || video.readyState < HAVE_CURRENT_DATA || !video.videoWidth) return
    if (stage === 'warming') {
      stopAtFrame()
      // A video that hasn't moved past the threshold goes straight on to be offered; otherwise the
      // seek brings this check back through takeSeeked.
      if (video.currentTime > REWIND_THRESHOLD_SECONDS) {
        video.currentTime = 0
        return
      }
    }
    offer({ mediaTime: video.currentTime })
  }

  function offer(frame: Frame): void {
    // Kept because a frame that arrives during the seek is turned down here and offered again once
    // the seek is done.
    lateFrame = frame
    if (video.seeking || video.currentTime > REWIND_THRESHOLD_SECONDS) return
    // Position and picture must both fit: with the video at 0, a frame of 0.033 s is accepted and
    // one of 0.1 s isn't.
    if (frame.mediaTime <= START_TOLERANCE_SECONDS) becomeReady(frame)
  }

  function becomeReady({ mediaTime }: Frame): void {
    stage = 'ready'
    // The turn is given back as soon as the picture stands, so the next video needn't wait for
    // this one's buffer.
    releaseDecode()
    clearTimeout(deadline)
    const isPortrait = video.videoWidth > 0 && video.videoWidth < video.videoHeight
    if (isPortrait) video.style.objectFit = 'var(--standby-portrait-fit, contain)'
    video.style.opacity = '1'
    markOpening(video, task, root)
    const { currentTime, readyState, muted } = video
    const decodedFrames = countDecodedFrames(video)
    record('prepared', { mediaTime, currentTime, decodedFrames, readyState, muted, preloadTime: preloadSeconds })
    checkBuffer()
  }

  function checkBuffer(): void {
    if (stage !== 'ready' || isBufferFull) return
    // A video shorter than the preload time could never reach it: with 5 s wanted and a length of
    // 3.2 s, the target is 3.2 s.
    const targetSeconds = video.duration > 0 ? Math.min(preloadSeconds, video.duration) : preloadSeconds
    const bufferedSeconds = bufferedFromStart(video)
    // The tolerance forgives a small gap: 4.96 s buffered is enough for a target of 5 s.
    if (bufferedSeconds + START_TOLERANCE_SECONDS < targetSeconds) return
    isBufferFull = true
    // Asks the browser to stop loading ahead; this is a hint that it may ignore.
    video.preload = 'metadata'
    record('buffer-target-reached', { targetSeconds, bufferedSeconds })
  }

  return {
    task,
    video,
    root,
    resource: options.resource,
    isRetained: false,
    srcSetAtMs,
    // A getter, because the entry is returned before the metadata arrives; a plain value would
    // stay 0.
    get metadataAtMs() {
      return metadataAtMs
    },
    isAtStart: () => stage === 'ready',
    detach() {
      listening.abort()
      // The turn must be given back here as well, since a video can be dropped before it is ready.
      releaseDecode()
      clearInterval(watch)
      clearTimeout(deadline)
      if (frameRequest !== undefined) video.cancelVideoFrameCallback(frameRequest)
    },
  }
}

function createHiddenVideo(resource: number): HTMLVideoElement {
  const video = document.createElement('video')
  video.dataset.nextVideoResource = String(resource)
  video.setAttribute('playsinline', 'true')
  video.setAttribute('webkit-playsinline', 'true')
  // Browsers generally let a video play without a user's gesture only when it is muted.
  video.muted = true
  video.volume = 0
  video.controls = false
  video.preload = 'auto'
  video.style.cssText =
    'position: absolute; inset: 0; width: 100%; height: 100%; object-fit: contain; opacity: 0; pointer-events: none'
  return video
}

/**
 * Only the range that begins at the start counts: with 0 to 2.4 s and 8 to 10 s buffered the
 * result is 2.4. Without such a range it is 0.
 */
function bufferedFromStart({ buffered }: HTMLVideoElement): number {
  for (let index = buffered.length - 1; index >= 0; index -= 1) {
    if (buffered.start(index) <= START_TOLERANCE_SECONDS) return buffered.end(index)
  }
  return 0
}
