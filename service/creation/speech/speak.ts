import { createWav } from '../../../dev/wav-file'

const SAMPLE_RATE = 16_000
const SYLLABLE_MS = 170
const PAUSE_MS = 260
const PITCH_HZ = 190
const LOUDEST = 12_000
/** The two sounds that make a vowel: a, e, i, o, u and the ü of 雨. */
const VOWELS = [
  [760, 1250],
  [480, 1350],
  [300, 2250],
  [520, 900],
  [340, 760],
  [290, 1850],
] as const
/** How the pitch moves within a syllable. */
const TONES = [() => 1.12, (at: number) => 0.92 + 0.26 * at, (at: number) => 0.86 + 0.5 * (at - 0.5) ** 2, fall]

function fall(at: number): number {
  return 1.22 - 0.4 * at
}

/** A filter that rings at one frequency. */
function createResonator(hertz: number, width: number): (sample: number) => number {
  const decay = Math.exp((-Math.PI * width) / SAMPLE_RATE)
  const [near, far] = [2 * decay * Math.cos((2 * Math.PI * hertz) / SAMPLE_RATE), -decay * decay]
  let [last, beforeLast] = [0, 0]
  return (sample) => {
    const value = (1 - near - far) * sample + near * last + far * beforeLast
    beforeLast = last
    last = value
    return value
  }
}

function sing(character: string): Float32Array {
  const code = character.codePointAt(0) ?? 0
  const [low, high] = VOWELS[code % VOWELS.length] ?? VOWELS[0]
  const tone = TONES[(code >> 3) % TONES.length] ?? fall
  const [ringLow, ringHigh] = [createResonator(low, 80), createResonator(high, 120)]
  const samples = new Float32Array((SYLLABLE_MS * SAMPLE_RATE) / 1000)
  let phase = 0
  return samples.map((_, index) => {
    const at = index / samples.length
    phase = (phase + (PITCH_HZ * tone(at)) / SAMPLE_RATE) % 1
    const loudness = Math.min(1, at * 8, (1 - at) * 4)
    return loudness * ringHigh(ringLow(phase < 0.4 ? Math.sin(phase * 2.5 * Math.PI) : 0))
  })
}

/** Makes it as loud as any other. */
function toPcm(sound: Float32Array): Int16Array {
  const loudest = sound.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 1e-6)
  return Int16Array.from(sound, (sample) => Math.round((sample / loudest) * LOUDEST))
}

/** Reads a text aloud as a voice in the next room: a syllable for every character, and a breath where it pauses. */
export function speak(text: string): Uint8Array<ArrayBuffer> {
  const silence = new Int16Array((PAUSE_MS * SAMPLE_RATE) / 1000)
  const pieces = Array.from(text).flatMap((character) => {
    if (/[\p{L}\p{N}]/u.test(character)) return [toPcm(sing(character))]
    return /\p{P}/u.test(character) ? [silence] : []
  })
  return createWav(pieces, SAMPLE_RATE)
}
