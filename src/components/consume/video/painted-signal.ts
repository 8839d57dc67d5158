/*
 * Waits for the first frame of a video that has a size, makes the video visible and tells the
 * card's region with one event. The way leads from watch through schedule to give, and a caller
 * may enter at each of them. The flag isGiven keeps the event to one, and stop cancels what still
 * waits.
 */
import { PLAYBACK_PAINTED, videoRegionOf } from '../neighbour/opening-mark'
import type { MediaIdentity } from '../neighbour/next-video-task'

interface PaintedOptions {
  video: HTMLVideoElement
  root: HTMLElement
  identity: MediaIdentity
  onFrame: (frame: VideoFrameCallbackMetadata) => void
}

/** Tells the card, once, that its own video has painted: what covered it until then can go. */
export function createPaintedSignal({ video, root, identity, onFrame }: PaintedOptions) {
  const region = videoRegionOf(root)
  let request: number | undefined
  let animation: number | undefined
  let isGiven = false

  function watch(): void {
    if (!region || !('requestVideoFrameCallback' in video)) return
    request = video.requestVideoFrameCallback((_now, frame) => {
      request = undefined
      if (isGiven) return
      // A frame of 0 by 0 shows nothing, so the next one is asked for.
      if (frame.width <= 0 || frame.height <= 0) return watch()
      onFrame(frame)
      video.style.opacity = '1'
      schedule()
    })
  }

  function schedule(): void {
    if (!region || isGiven) return
    animation ??= requestAnimationFrame(give)
  }

  function give(): void {
    if (!region || isGiven) return
    // Set before the event goes out, so a listener that calls back in can't cause a second one.
    isGiven = true
    stop()
    region.dispatchEvent(new CustomEvent<MediaIdentity>(PLAYBACK_PAINTED, { detail: identity }))
  }

  function stop(): void {
    if (request !== undefined) video.cancelVideoFrameCallback(request)
    if (animation !== undefined) cancelAnimationFrame(animation)
    request = undefined
    animation = undefined
  }

  return {
    watch,
    schedule,
    give,
    stop,
    /** No frame will tell: the progress of the video may say so. */
    isWaitingForFrame: () => request !== undefined,
  }
}
