/**
 * Describes the sample films: the number, the shape and the sound of each. The four helpers turn
 * short arguments into pairs of `[kind, options]`, and `compose` in `sounds.mjs` picks a generator
 * by the kind and adds up what they give. The key of a film is also the name of its scene and its
 * output files. Its number times 256 is the edge mark of the first frame, so the 240 frames of a
 * film stay clear of the next number.
 */
const notes = (level, ...tones) => ['notes', { level, notes: tones }]
/**
 * `from` and `to` are in Hz. `more` may set `swell`, how deep the loudness dips, and `seconds`,
 * how long one wave takes: a swell of 0.2 moves between 0.8 and 1 of the level.
 */
const hiss = (level, from, to, more) => ['hiss', { level, from, to, ...more }]
/**
 * Tones are half tones from A4, so -36 is three octaves down, at 55 Hz.
 */
const hum = (level, ...tones) => ['hum', { level, tones }]
/**
 * Here the pitch is in Hz. Beats are seconds within a round of `every`: with 1, 0.1 and 0.28 it
 * knocks at 0.1, 0.28, 1.1, 1.28 and so on.
 */
const knocks = (level, pitch, every, ...beats) => ['knocks', { level, pitch, every, beats }]

/**
 * A film's number is on its edge mark and never changes. Notes are `[seconds, half tones from A4]`, noise lies between two
 * pitches.
 */
export const films = {
  rain: {
    number: 1,
    sound: [
      hiss(0.5, 900, 5200, { swell: 0.2 }),
      knocks(0.07, 90, 0.604, 0.3),
      notes(0.12, [0.2, -12], [1.4, -5], [2.6, -2], [4.2, -14], [5.4, -7], [6.6, -2]),
    ],
  },
  train: {
    number: 2,
    sound: [
      hiss(0.7, 60, 420, { swell: 0.3 }),
      knocks(0.22, 62, 1, 0.1, 0.28),
      hum(0.02, -36, -29, -24),
      notes(0.08, [3, 0], [3.7, -4]),
    ],
  },
  lanterns: {
    number: 3,
    sound: [
      hiss(0.6, 200, 900, { swell: 0.8, seconds: 3.2 }),
      notes(0.11, [0.3, -9], [1.3, -7], [2.3, -2], [3.8, 0], [5, -5], [6.2, -9]),
      hum(0.012, -33, -26),
    ],
  },
  snow: {
    number: 4,
    sound: [
      hiss(0.35, 300, 800, { swell: 0.9, seconds: 5 }),
      notes(0.09, [0.4, 7], [1.2, 12], [2, 10], [3.6, 3], [4.4, 7], [5.2, 5], [6.8, 0]),
    ],
  },
  stage: {
    number: 5,
    sound: [
      hum(0.03, -24, -17, -12, -8),
      hiss(0.2, 300, 1500),
      notes(0.1, [3, 3], [3.6, 7], [4.2, 10], [5, 15], [6.2, 12]),
    ],
  },
  kitchen: {
    number: 6,
    sound: [
      hiss(0.35, 150, 600, { swell: 0.5, seconds: 1.3 }),
      knocks(0.03, 700, 2.9, 0.7, 0.86),
      notes(0.1, [0.5, -5], [1.5, 0], [2.5, 4], [4.5, 2], [5.5, -1], [6.5, -5]),
    ],
  },
  sea: {
    number: 7,
    sound: [
      hiss(1, 120, 1300, { swell: 1, seconds: 4 }),
      notes(0.1, [0.4, -8], [1.6, -1], [2.8, 4], [4.4, -3], [5.6, 1]),
    ],
  },
  forest: {
    number: 8,
    sound: [
      hiss(0.3, 700, 2600, { swell: 0.8, seconds: 4 }),
      knocks(0.05, 80, 0.73, 0.1),
      notes(0.12, [0.6, -14], [1.1, -12], [2.2, -7], [4, -9], [5, -2], [6, -14]),
    ],
  },
  lake: {
    number: 9,
    isWide: true,
    sound: [
      hiss(0.5, 250, 1000, { swell: 0.9, seconds: 4 }),
      notes(0.11, [0.5, -12], [2, -10], [3.5, -5], [5, -3], [6, 2]),
      hum(0.01, -29, -24),
    ],
  },
  lighthouse: {
    number: 10,
    isWide: true,
    sound: [
      hiss(1, 80, 900, { swell: 0.9, seconds: 8 }),
      hum(0.018, -36, -29),
      notes(0.08, [1, -12], [3, -9], [5, -5], [6.5, -14]),
    ],
  },
  metro: {
    number: 11,
    sound: [
      hum(0.03, -31, -24, -12),
      hiss(0.5, 60, 300, { swell: 0.4 }),
      notes(0.09, [0.5, 2], [1.5, 9], [2.5, 14], [4, 11], [5.5, 7], [6.5, 2]),
    ],
  },
}
