/*
 * Plays an audio element that refuses to start unmuted, then sends a swipe and a tap, once with
 * navigator.userActivation posed and once without. The swipe must leave it silent; the tap must
 * bring the sound and clear the awaited flag.
 */
import { afterEach, expect, it } from 'vitest'
import { hasJustBroughtSound, isSoundAwaited, playWithSound } from './video-sound'

/** As in a browser that nobody has touched yet. */
function openSound(): HTMLAudioElement {
  const sound = document.createElement('audio')
  let isPaused = true
  Object.defineProperty(sound, 'paused', { get: () => isPaused })
  sound.play = async () => {
    if (!sound.muted) throw new DOMException('', 'NotAllowedError')
    isPaused = false
  }
  return sound
}

// The posed property would otherwise still be there for the second case.
afterEach(() => void Reflect.deleteProperty(navigator, 'userActivation'))

it.each([
  ['pointerup', 'tells a tap from a swipe'],
  ['click', 'doesn’t'],
])('plays without sound until a tap (%s) brings it, not a swipe, in a browser that %s', async (tap) => {
  const userActivation = { isActive: false }
  if (tap === 'pointerup') Object.assign(navigator, { userActivation })
  const sound = openSound()
  await playWithSound(sound)
  expect([sound.muted, sound.paused, isSoundAwaited.value]).toEqual([true, false, true])
  // A swipe in both cases: isActive is still false, or it is missing, and then a pointerup alone
  // isn't enough.
  document.dispatchEvent(new PointerEvent('pointerup'))
  expect([sound.muted, isSoundAwaited.value]).toEqual([true, true])

  userActivation.isActive = true
  document.dispatchEvent(new PointerEvent(tap))
  expect([sound.muted, isSoundAwaited.value]).toEqual([false, false])
  // So the click that belongs to it doesn't pause.
  expect(hasJustBroughtSound()).toBe(true)
})
