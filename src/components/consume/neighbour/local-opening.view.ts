/*
 * Decodes a video's first picture off to the side: queueUp waits a moment and asks for a turn,
 * decode then loads a hidden element, and check hands it to onPicture once it stands still at its
 * beginning. The turn is held until the owner calls stop, after success and failure alike.
 */
import { setVideoSource } from '@/platform/video-source'
import type { DecodeQueue } from './decode-queue'
import { releaseVideo, REWIND_THRESHOLD_SECONDS, START_TOLERANCE_SECONDS } from './pooled-video'

const QUEUE_DELAY_MS = 250
const LIMIT_MS = 8000
const HAVE_CURRENT_DATA = 2

interface LocalOpeningOptions {
  host: HTMLElement
  sourceUrl: string
  queue: DecodeQueue
  isEnvironmentGood: () => boolean
  onPicture: (video: HTMLVideoElement) => void
  onFailed: () => void
}

/** Decodes the beginning of a video in a tiny hidden element, when nobody else has a picture of it. */
export function createLocalOpening(options: LocalOpeningOptions) {
  let delay: ReturnType<typeof setTimeout> | undefined
  let limit: ReturnType<typeof setTimeout> | undefined
  let releaseDecode: (() => void) | undefined
  let video: HTMLVideoElement | undefined
  let listening: AbortController | undefined

  function queueUp(): void {
    if (delay !== undefined || releaseDecode) return
    delay = setTimeout(() => {
      delay = undefined
      releaseDecode = options.queue.acquire(decode)
    }, QUEUE_DELAY_MS)
  }

  function decode(): void {
    if (!options.isEnvironmentGood()) return
    // The limit runs from the turn on, so time spent in the queue does not count.
    limit = setTimeout(options.onFailed, LIMIT_MS)
    const own = document.createElement('video')
    const signal = (listening = new AbortController()).signal
    video = own
    own.muted = true
    own.playsInline = true
    own.preload = 'auto'
    own.style.cssText = 'position: absolute; width: 1px; height: 1px; opacity: 0; pointer-events: none'
    for (const type of ['loadeddata', 'resize', 'seeked', 'canplay']) {
      own.addEventListener(type, () => check(own), { signal })
    }
    own.addEventListener('error', options.onFailed, { signal })
    options.host.append(own)
    setVideoSource(own, options.sourceUrl)
  }

  function check(own: HTMLVideoElement): void {
    if (video !== own || own.seeking || own.readyState < HAVE_CURRENT_DATA) return
    if (!own.videoWidth) return playUpToFrame(own)
    if (own.paused && own.currentTime <= START_TOLERANCE_SECONDS) options.onPicture(own)
  }

  /** Some phones know a video's size only once it has played. */
  function playUpToFrame(own: HTMLVideoElement): void {
    // Several events can lead here, and a playing element already has its listeners.
    if (!own.paused) return
    const signal = listening?.signal
    own.addEventListener('timeupdate', () => stopAtFrame(own), { signal })
    // Whichever call comes first pauses the video, and stopAtFrame then turns the other away as
    // paused.
    if ('requestVideoFrameCallback' in own) own.requestVideoFrameCallback(() => stopAtFrame(own))
    own.play().catch((error: unknown) => {
      // Pausing before play has settled rejects it with AbortError, which is this code's own doing
      // and no failure.
      const isAborted = error instanceof DOMException && error.name === 'AbortError'
      if (video === own && !isAborted) options.onFailed()
    })
  }

  function stopAtFrame(own: HTMLVideoElement): void {
    if (video !== own || own.paused || !own.videoWidth) return
    own.pause()
    // A rewind ends in seeked, which calls check again. Without one no further event need come, so
    // check is called directly.
    if (own.currentTime > REWIND_THRESHOLD_SECONDS) own.currentTime = 0
    else check(own)
  }

  return {
    queueUp,
    stop(): void {
      clearTimeout(delay)
      clearTimeout(limit)
      delay = undefined
      listening?.abort()
      if (video) releaseVideo(video)
      video = undefined
      // The turn goes on only after this video is released, so that the next one does not begin
      // beside it.
      releaseDecode?.()
      releaseDecode = undefined
    },
  }
}
