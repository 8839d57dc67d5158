/*
 * Checks which sounds of the carpet are heard, and how loud, as the walk moves on. The composable
 * gets a posed player that keeps a map of what is playing, so no real audio is needed. Its watcher
 * runs synchronously, which lets each test change the state and look at the map on the next line.
 */
import { expect, it } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import type { createMixedSound, MixedSoundEvent } from '@/platform/mixed-sound'
import { createRedCarpetState } from './red-carpet-state'
import { useCarpetSound } from './use-carpet-sound'

function enterCarpet() {
  const playing = new Map<string, { volume: number; tell(event: MixedSoundEvent): void }>()
  const createSound: typeof createMixedSound = (tell) => {
    let [address, volume] = ['', 0]
    return {
      play: (url = address) => {
        address = url
        // The volume is copied when play is called, so the expected numbers also prove that it was
        // set beforehand. A call without an address resumes the last one.
        playing.set(address.replace(/^.*red-carpet-|\.mp3$/g, ''), { volume, tell })
      },
      pause: () => void playing.delete(address.replace(/^.*red-carpet-|\.mp3$/g, '')),
      setVolume: (next) => void (volume = next),
      remainingMs: () => undefined,
      destroy: () => void playing.delete(address.replace(/^.*red-carpet-|\.mp3$/g, '')),
    }
  }
  const isActive = shallowRef(true)
  const state = shallowRef(createRedCarpetState())
  const scope = effectScope()
  const sound = scope.run(() =>
    useCarpetSound({ isActive: () => isActive.value, state: () => state.value }, createSound),
  )
  if (!sound) throw new Error('There is no sound')
  const heard = () => Object.fromEntries([...playing].map(([name, { volume }]) => [name, volume]))
  return { sound, isActive, state, heard, playing, leave: () => scope.stop() }
}

it('lets the crowd be heard from the first step on, and the cameras while they work', () => {
  const { sound, isActive, state, heard, leave } = enterCarpet()
  expect(sound.label.value).toBe('点击开启红毯声音')
  sound.begin()
  expect([heard(), sound.label.value]).toEqual([{ crowd: 0.24 }, '关闭红毯声音'])
  state.value = { ...state.value, view: 'red-carpet' }
  expect(heard()).toEqual({ crowd: 0.24, paparazzi: 0.18 })
  isActive.value = false
  // Leaving the page silences both sounds, though nobody has turned the sound off: isOn stays true
  // and they return with isActive.
  expect(heard()).toEqual({})
  isActive.value = true
  state.value = { ...state.value, view: 'finale' }
  expect(heard()).toEqual({ crowd: 0.24 })
  leave()
  expect(heard()).toEqual({})
})

it('stays silent for whoever has turned the sound off', () => {
  const { sound, heard } = enterCarpet()
  // On and off again. The switch has now been touched, so begin no longer turns the sound on, and
  // the label differs from the first invitation.
  sound.toggle()
  sound.toggle()
  sound.begin()
  expect([heard(), sound.label.value]).toEqual([{}, '打开红毯声音'])
})

it('tries a sound again that has failed, as soon as the walk goes on', () => {
  const { sound, state, heard, playing } = enterCarpet()
  sound.begin()
  // The failure closes the player and takes it out of the map. The new state object that follows
  // is enough to make another one.
  playing.get('crowd')?.tell('failed')
  expect(heard()).toEqual({})
  state.value = { ...state.value, view: 'styling' }
  expect(heard()).toEqual({ crowd: 0.24 })
})
