/** Videos that play without sound until the viewer touches the page. */
const silenced = new Set<HTMLVideoElement>()

/**
 * Starts a video with its sound. A phone allows that; a browser wants a touch first, so there it begins silent and the
 * sound comes with the first touch.
 */
export async function playWithSound(video: HTMLVideoElement): Promise<void> {
  video.muted = false
  try {
    await video.play()
  } catch (error) {
    const isRefused = error instanceof DOMException && error.name === 'NotAllowedError'
    if (!isRefused) throw error
    video.muted = true
    silenced.add(video)
    waitForTouch()
    await video.play()
  }
}

function waitForTouch(): void {
  for (const type of ['pointerup', 'keydown'] as const) {
    document.addEventListener(type, restoreSound, { capture: true, once: true })
  }
}

function restoreSound(): void {
  for (const video of silenced) {
    // A paused one starts with its sound the next time.
    if (!video.paused) video.muted = false
  }
  silenced.clear()
}
