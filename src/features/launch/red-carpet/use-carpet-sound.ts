import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { createMixedSound, type MixedSound } from '@/platform/mixed-sound'
import type { RedCarpetState } from './red-carpet-state'

const folder = '/static/launch/premiere-v3'
const CROWD = { url: `${folder}/red-carpet-crowd.mp3`, volume: 0.24 }
const PHOTOGRAPHERS = { url: `${folder}/red-carpet-paparazzi.mp3`, volume: 0.18 }

interface CarpetSoundOptions {
  isActive(): boolean
  state(): RedCarpetState
}

/** People and cameras beside the carpet. They are heard from the first step on, unless somebody has said otherwise. */
export function useCarpetSound(
  { isActive, state }: CarpetSoundOptions,
  createSound: typeof createMixedSound = createMixedSound,
) {
  const isOn = shallowRef(false)
  const isTouched = shallowRef(false)
  const crowd = createTrack(CROWD, createSound)
  const photographers = createTrack(PHOTOGRAPHERS, createSound)
  watch(
    // Each new moment on the carpet is another chance for a sound that has failed.
    [() => isOn.value && isActive(), state],
    ([isHeard, { view }]) => {
      crowd.follow(isHeard)
      photographers.follow(isHeard && view === 'red-carpet')
    },
    // Within the tap: browsers play nothing later.
    { flush: 'sync' },
  )
  onScopeDispose(() => {
    crowd.close()
    photographers.close()
  })

  return {
    isOn,
    isTouched,
    label: computed(() => {
      if (isOn.value) return '关闭红毯声音'
      return isTouched.value ? '打开红毯声音' : '点击开启红毯声音'
    }),
    toggle(): void {
      isTouched.value = true
      isOn.value = !isOn.value
    },
    begin(): void {
      if (!isTouched.value) isOn.value = true
    },
  }
}

/** A sound that goes round. A player that has failed refuses ever after: the next time makes a new one. */
function createTrack({ url, volume }: typeof CROWD, createSound: typeof createMixedSound) {
  let sound: MixedSound | undefined

  function close(): void {
    sound?.destroy()
    sound = undefined
  }

  function play(): void {
    const isNew = !sound
    sound ??= createSound((event) => event === 'failed' && close(), true)
    sound.setVolume(volume)
    sound.play(isNew ? url : undefined)
  }

  return {
    close,
    follow(isHeard: boolean): void {
      try {
        if (isHeard) play()
        else sound?.pause()
      } catch {
        // Nobody is kept from the carpet because it is silent.
        close()
      }
    },
  }
}
