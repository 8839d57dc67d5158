import type { PixelSize } from '../player-types'

type Frame = VideoFrameCallbackMetadata

export function isPresentedFrame(frame: Frame | undefined): frame is Frame {
  if (!frame || frame.width <= 0 || frame.height <= 0) return false
  return Number.isFinite(frame.mediaTime) && frame.presentedFrames >= 1
}

interface SizeReportOptions {
  video: HTMLVideoElement
  declared: PixelSize | undefined
  /** Whether a presented frame may be asked for. */
  mayProbe: boolean
  send: (size: PixelSize) => void
}

/**
 * Tells the size of a video once it is sure. Some phones first report a turned video lying down; when the size contradicts
 * what was declared, a frame on the screen has to confirm it.
 */
export function createSizeReports({ video, declared, mayProbe, send }: SizeReportOptions) {
  let reported: PixelSize | undefined
  let probe: number | undefined
  let hasFrames = 'requestVideoFrameCallback' in video

  function report(frame?: Frame, isForced = false): void {
    const size = { width: video.videoWidth, height: video.videoHeight }
    if (size.width <= 0 || size.height <= 0) return
    if (size.width === reported?.width && size.height === reported.height) return
    const isConfirmed = isPresentedFrame(frame) && hasSameOrientation(frame, size)
    if (!isConfirmed && declared && !hasSameOrientation(declared, size)) {
      if (hasFrames && mayProbe && !frame) askForFrame()
      if (hasFrames || !isForced) return
    }
    reported = size
    send(size)
  }

  function askForFrame(): void {
    if (probe !== undefined) return
    try {
      probe = video.requestVideoFrameCallback((_now, frame) => {
        probe = undefined
        report(frame)
      })
    } catch {
      hasFrames = false
    }
  }

  return {
    report,
    stop(): void {
      if (probe !== undefined) video.cancelVideoFrameCallback(probe)
    },
  }
}

function hasSameOrientation(one: PixelSize, other: PixelSize): boolean {
  return Math.sign(one.width - one.height) === Math.sign(other.width - other.height)
}
