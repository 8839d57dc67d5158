/*
 * Checks how sound samples become 30 bars between 0 and 1, for silence, whispers, two channels and
 * very short sounds.
 */
import { expect, it } from 'vitest'
import { peaksOf } from './take-waveform.view'

const bars = (height: number): number[] => Array.from({ length: 30 }, () => height)
const sound = (...samples: number[]): Float32Array => Float32Array.from(samples)
const steady = (volume: number, length = 3000): Float32Array => new Float32Array(length).fill(volume)

// Heights are square roots of the share of the highest peak: 0.25 of 1 gives 0.5. A whisper of
// 0.03 is measured against 0.06, hence √0.5.
it.each([
  ['nothing in a file without sound', [], bars(0)],
  ['nothing in silence', [steady(0)], bars(0)],
  ['a whisper as one', [steady(-0.03)], bars(Math.SQRT1_2)],
  [
    'the louder of two ears, whatever is broken in it',
    [steady(0.25), sound(NaN, 1, ...steady(0.25))],
    [1, ...bars(0.5).slice(1)],
  ],
  ['every bar of a very short one', [sound(0.5, 1)], [...bars(Math.SQRT1_2).slice(15), ...bars(1).slice(15)]],
])('shows %s', (_case, channels, expected) => {
  const peaks = peaksOf(channels)
  expect(peaks.map((peak) => peak.toFixed(4))).toEqual(expected.map((peak) => peak.toFixed(4)))
})
