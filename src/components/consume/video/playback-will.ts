import { playWithSound } from '@/platform/video-sound'

interface WillOptions {
  video: HTMLVideoElement
  onRefused: () => void
}

/** Whether the owner wants the video to play, carried out as soon as the video can. */
export function createPlaybackWill({ video, onRefused }: WillOptions) {
  let isWanted = false
  let attempt = 0

  function apply(): void {
    if (!isWanted || video.readyState < HTMLMediaElement.HAVE_METADATA || !video.paused) return
    attempt += 1
    const ownAttempt = attempt
    playWithSound(video).catch((error: unknown) => {
      const isAborted = error instanceof DOMException && error.name === 'AbortError'
      if (isAborted || !isWanted || ownAttempt !== attempt || !video.paused) return
      stop()
      onRefused()
    })
  }

  function stop(): void {
    forget()
    video.pause()
  }

  /** Nobody wants it any more; what runs may run out. */
  function forget(): void {
    isWanted = false
    attempt += 1
  }

  return {
    isWanted: () => isWanted,
    apply,
    start(): void {
      isWanted = true
      apply()
    },
    stop,
    forget,
  }
}
