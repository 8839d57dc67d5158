import { readonly, shallowRef } from 'vue'
import { monotonicNowMs } from './clock'

/** What plays without sound until somebody taps the page. */
const silenced = new Set<HTMLMediaElement>()
const isAwaited = shallowRef(false)
/** A click comes so soon after the end of its touch. */
const CLICK_LIMIT_MS = 500
let broughtAtMs = -Infinity
/** So many films and speeches may begin with their sound before the next tap. */
const STORE_SIZE = 30
/** New videos, made within a tap. None ever comes back: it would bring along what it has played. */
const store: HTMLVideoElement[] = []

/** Whether the next tap brings the sound of something that plays. */
export const isSoundAwaited = readonly(isAwaited)

/** Whether a click belongs to the tap that has brought the sound. That one does nothing else. */
export const hasJustBroughtSound = (): boolean => monotonicNowMs() - broughtAtMs < CLICK_LIMIT_MS

/** Gives a new video, for what is to be heard. */
export const createVideo = (): HTMLVideoElement => store.pop() ?? document.createElement('video')

/**
 * Safari gives sound to a video, not to a page: one that was made within a tap may begin with it at any time. So may one whose
 * `muted` has changed within a tap, such as a film that is still loading.
 */
function takeTap({ isTrusted }: Event): void {
  if (!isTrusted) return
  while (store.length < STORE_SIZE) store.push(document.createElement('video'))
  for (const video of document.querySelectorAll('video')) {
    if (!video.paused) continue
    video.muted = !video.muted
    video.muted = !video.muted
  }
}

// Phones allow sound anyway.
if (!__PHONE__) document.addEventListener('click', takeTap, true)

/**
 * Starts a film or a speech with its sound. A phone allows that; a browser wants a tap first, so there it begins silent and
 * the sound comes with the first tap, or key.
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
    for (const type of ['playing', 'pause', 'emptied']) media.addEventListener(type, lookForSilenced)
    waitForTap()
    await media.play()
    isAwaited.value = silenced.has(media)
  }
}

/** Nobody is asked for a tap while nothing plays. */
function lookForSilenced(): void {
  isAwaited.value = Array.from(silenced).some(({ paused }) => !paused)
}

function waitForTap(): void {
  for (const type of ['pointerup', 'click', 'keydown']) document.addEventListener(type, restoreSound, true)
}

function restoreSound({ type }: Event): void {
  // Safari stops what begins to sound with a swipe. Older browsers don't tell a tap from a swipe before its click.
  const { userActivation } = navigator as { userActivation?: UserActivation }
  if (!(userActivation?.isActive ?? type !== 'pointerup')) return
  for (const media of silenced) {
    // A paused one starts with its sound the next time.
    if (media.paused) continue
    media.muted = false
    broughtAtMs = monotonicNowMs()
  }
  silenced.clear()
  isAwaited.value = false
}
