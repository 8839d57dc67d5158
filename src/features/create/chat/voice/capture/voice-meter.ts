import { ref, shallowRef } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

const LEVELS = 40
const LEVEL_EVERY_MS = 80
/** The first sound is shown at once: speakers see that they are heard. */
const FIRST_LEVEL_EVERY_MS = 20
/** Some recorders never say how loud it is. */
const FIRST_LEVEL_WITHIN_MS = 1000
const CLOCK_EVERY_MS = 250
const silence = (): number[] => Array.from({ length: LEVELS }, () => 0)

export interface MeterSource {
  /** How loud it is now. */
  getAmplitude?(): number
  /** All levels at once. */
  readSpectrum?(): number[]
}

/** What somebody sees while they speak: the levels, and how long it has been. */
export function createVoiceMeter(limitSeconds: number) {
  const waveform = shallowRef(silence())
  const elapsedSeconds = ref(0)
  let levelTimer: ReturnType<typeof setInterval> | undefined
  let clock: ReturnType<typeof setInterval> | undefined

  function stop(): void {
    clearInterval(levelTimer)
    clearInterval(clock)
    levelTimer = undefined
    clock = undefined
    waveform.value = silence()
  }

  function showLevels(source: MeterSource): void {
    const level = Math.min(1, Math.max(0, source.getAmplitude?.() || 0))
    waveform.value = source.readSpectrum?.() ?? [...waveform.value.slice(1), level]
  }

  function followLevels(source: MeterSource, everyMs: number): void {
    const startedAt = monotonicNowMs()
    clearInterval(levelTimer)
    levelTimer = setInterval(() => {
      try {
        showLevels(source)
        const isFound =
          waveform.value.some((level) => level > 0) || monotonicNowMs() - startedAt > FIRST_LEVEL_WITHIN_MS
        if (isFound && everyMs < LEVEL_EVERY_MS) followLevels(source, LEVEL_EVERY_MS)
      } catch {
        clearInterval(levelTimer)
      }
    }, everyMs)
  }

  return {
    waveform,
    elapsedSeconds,
    stop,
    start(source: MeterSource, startedAt: number, onLimit: () => void): void {
      stop()
      if (source.readSpectrum || source.getAmplitude) followLevels(source, FIRST_LEVEL_EVERY_MS)
      clock = setInterval(() => {
        elapsedSeconds.value = Math.min(limitSeconds, Math.floor((monotonicNowMs() - startedAt) / 1000))
        if (elapsedSeconds.value === limitSeconds) onLimit()
      }, CLOCK_EVERY_MS)
    },
  }
}
