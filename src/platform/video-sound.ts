import { readonly, shallowRef } from 'vue'

/** What plays without sound until somebody touches the page. */
const silenced = new Set<HTMLMediaElement>()
const isAwaited = shallowRef(false)

/** Whether the next touch brings the sound of something that plays. */
export const isSoundAwaited = readonly(isAwaited)

/**
 * Starts a film or a speech with its sound. A phone allows that; a browser wants a touch first, so there it begins silent and
 * the sound comes with the first touch.
 */
export async function playWithSound(media: HTMLMediaElement): Promise<void> {
  media.muted = false
  try {
    await media.play()
  } catch (error) {
    const isRefused = error instanceof DOMException && error.name === 'NotAllowedError'
    if (!isRefused) throw error
    media.muted = true
    silenced.add(media)
    waitForTouch()
    await media.play()
    isAwaited.value = silenced.has(media)
  }
}

function waitForTouch(): void {
  for (const type of ['pointerup', 'keydown'] as const) {
    document.addEventListener(type, restoreSound, { capture: true, once: true })
  }
}

function restoreSound(): void {
  for (const media of silenced) {
    // A paused one starts with its sound the next time.
    if (!media.paused) media.muted = false
  }
  silenced.clear()
  isAwaited.value = false
}
