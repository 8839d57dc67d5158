import { expect, it } from 'vitest'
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

it('plays without sound where a browser wants a touch first, and the touch brings it', async () => {
  const sound = openSound()
  await playWithSound(sound)
  expect([sound.muted, sound.paused, isSoundAwaited.value]).toEqual([true, false, true])
  document.dispatchEvent(new PointerEvent('pointerup'))
  expect([sound.muted, isSoundAwaited.value]).toEqual([false, false])
  // So the click that belongs to it doesn't pause.
  expect(hasJustBroughtSound()).toBe(true)
})
