import { playWithSound } from '@/platform/video-sound'

interface WillOptions {
  video: HTMLVideoElement
  onRefused: () => void
}

/** Whether the owner wants the video to play, carried out as soon as the video can. */
export function createPlaybackWill({ video, onRefused }: WillOptions) {
  let isWanted = false
  let attempt = 0
  let waking = new AbortController()

  function apply(): void {
    if (!isWanted || video.readyState < HTMLMediaElement.HAVE_METADATA || !video.paused) return
    attempt += 1
    const ownAttempt = attempt
    playWithSound(video).catch((error: unknown) => {
      const isAborted = error instanceof DOMException && error.name === 'AbortError'
      if (isAborted || !isWanted || ownAttempt !== attempt || !video.paused) return
      stop()
      video.ownerDocument.addEventListener('click', wake, { capture: true, once: true, signal: waking.signal })
      onRefused()
    })
  }

  /**
   * A phone that wants a tap first lets a video start only inside that tap, and from then on whenever it likes. The owner's
   * order comes a moment too late.
   */
  function wake(): void {
    // The keys of earphones may have started it meanwhile.
    if (!video.paused) return
    video.play().catch(() => undefined)
    video.pause()
  }

  function stop(): void {
    forget()
    video.pause()
  }

  /** Nobody wants it any more; what runs may run out. */
  function forget(): void {
    isWanted = false
    attempt += 1
    waking.abort()
    waking = new AbortController()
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
