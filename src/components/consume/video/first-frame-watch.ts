import { isPresentedFrame } from './size-reports'

type Frame = VideoFrameCallbackMetadata

const RETRY_MS = 16
const LIMIT_MS = 2500
const HAVE_CURRENT_DATA = 2

interface FirstFrameOptions {
  video: HTMLVideoElement
  isWanted: () => boolean
  onFrame: (frame: Frame) => void
  /** With the frame when one was presented, without it when the video's own state had to do. */
  onVisible: (frame: Frame | undefined) => void
}

/** Finds out when the first picture of a video can really be seen. */
export function createFirstFrameWatch({ video, isWanted, onFrame, onVisible }: FirstFrameOptions) {
  let isReported = false
  let request: number | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let deadlineMs: number | undefined

  function check(frame?: Frame): void {
    if (isReported) return
    const isPresented = isPresentedFrame(frame)
    if (isPresented) onFrame(frame)
    const isPlaying = isWanted() && !video.paused
    if (isPlaying) video.style.opacity = '1'
    if (!isPresented && (video.readyState < HAVE_CURRENT_DATA || !video.videoWidth)) {
      if (isPlaying) askAgain()
      return
    }
    stop()
    isReported = true
    video.style.opacity = '1'
    onVisible(isPresented ? frame : undefined)
  }

  function askAgain(): void {
    deadlineMs ??= performance.now() + LIMIT_MS
    // Later events of the video can still complete it.
    if (performance.now() > deadlineMs) return
    if ('requestVideoFrameCallback' in video) {
      request ??= video.requestVideoFrameCallback((_now, frame) => {
        request = undefined
        check(frame)
      })
    }
    retry ??= setTimeout(() => {
      retry = undefined
      check()
    }, RETRY_MS)
  }

  function stop(): void {
    clearTimeout(retry)
    retry = undefined
    if (request !== undefined) video.cancelVideoFrameCallback(request)
    request = undefined
  }

  return {
    check,
    stop,
    /** The same video counts as a new one. */
    restart: () => void (isReported = false),
  }
}
