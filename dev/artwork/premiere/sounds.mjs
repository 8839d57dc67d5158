// Plays the sounds of the hall where tickets are checked, and of the red carpet, in a minute. Needs ffmpeg. Run by hand:
//   node dev/artwork/premiere/sounds.mjs [calm anticipation crowd welcome cameras]
import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { photographers } from './cameras.mjs'
import { murmur, welcome } from './crowd.mjs'
import { bow, createChance, knock, playInHall, RATE, strike } from './instruments.mjs'

/**
 * Computes each sound as samples, gives it the echo of a hall, and lets ffmpeg encode it as MP3.
 * The two pieces of music are composed here from strings, piano and drum; the crowds and cameras
 * come from their own modules. SOUNDS ties each name to its player, file, loudness and bit rate,
 * and write() brings the result to that loudness.
 */
const folder = fileURLToPath(new URL('../../../public/static/launch/premiere-v3/', import.meta.url))

/** Half tones from A4: the bass, then the chord from below. */
const CALM = [
  [-33, -9, -5, -2, 5],
  [-36, -12, -5, -2, 2],
  [-28, -16, -9, -5, 3],
  [-26, -14, -7, -2, 2],
]
const ANTICIPATION = [
  [-31, -7, -4, 0, 3],
  [-35, -11, -7, -4, 0],
  [-28, -9, -4, 0, 3],
  [-26, -10, -7, -2, 2],
]

/** Slow broken chords, and now and then a note above them that answers. */
function playCalm() {
  const bar = 4
  const chance = createChance(5)
  // The track is exactly 12 bars or 48 seconds long. Notes that ring past its end are added at its
  // beginning, so it can repeat without a gap.
  const track = new Float32Array(bar * 12 * RATE)
  for (let index = 0; index < 12; index++) {
    const start = index * bar
    const [bass, ...chord] = CALM[index % 4]
    strike(track, start, bass + 12, 0.3)
    for (const tone of chord.slice(0, 3)) bow(track, start, bar, tone, 0.045)
    // The chord goes up and down again in half seconds, from 0.5 to 3 in the bar, each note up to
    // 0.02 late so that it sounds played by hand.
    for (const [step, place] of [0, 1, 2, 3, 2, 1].entries()) {
      strike(track, start + 0.5 + step * 0.5 + chance() * 0.02, chord[place], 0.15 + chance() * 0.05)
    }
    // The answer, an octave above the chord's top note, comes in every second bar; every fourth
    // bar adds another a second later.
    if (index % 2) strike(track, start + 2, chord[3] + 12, 0.1)
    if (index % 4 === 3) strike(track, start + 3, chord[2] + 12, 0.09)
  }
  return playInHall(track, 0.42)
}

/** The same hall, a little later: steps, a heart that beats, strings that climb. */
function playAnticipation() {
  const bar = 3
  const chance = createChance(11)
  const track = new Float32Array(bar * 16 * RATE)
  for (let index = 0; index < 16; index++) {
    const start = index * bar
    const [bass, ...chord] = ANTICIPATION[index % 4]
    // 0.6 in the first and last bar and almost 1 in the middle, so the end meets the beginning at
    // the same strength.
    const growth = 0.6 + 0.4 * Math.sin((Math.PI * index) / 15)
    bow(track, start, bar, bass + 12, 0.1)
    for (const tone of chord) bow(track, start, bar, tone, 0.05 * growth)
    for (let step = 0; step < 8; step++) {
      // The notes go 0, 2, 1, 3, twice a bar. From the ninth bar on, each fourth note is an octave
      // higher.
      const tone = chord[[0, 2, 1, 3][step % 4]] + (index >= 8 && step % 4 === 3 ? 12 : 0)
      strike(track, start + (step * bar) / 8 + chance() * 0.012, tone, (step % 4 ? 0.1 : 0.16) * growth)
    }
    for (const beat of [0, 0.28, 1.5]) knock(track, start + beat, beat === 0.28 ? 0.12 : 0.24)
  }
  return playInHall(track, 0.36)
}

/**
 * Each play is a function, so only the sounds that are asked for are computed.
 */
const SOUNDS = {
  calm: { play: playCalm, file: 'lobby-bgm-calm', loudness: -18, kilobits: 64 },
  anticipation: { play: playAnticipation, file: 'lobby-bgm-anticipation', loudness: -18, kilobits: 64 },
  crowd: { play: () => playInHall(murmur(18), 0.5, 0.5), file: 'lobby-crowd', loudness: -20, kilobits: 48 },
  welcome: { play: () => playInHall(welcome(16), 0.34, 0.5), file: 'red-carpet-crowd', loudness: -18, kilobits: 56 },
  cameras: {
    play: () => playInHall(photographers(12), 0.16, 0.7),
    file: 'red-carpet-paparazzi',
    loudness: -24,
    kilobits: 56,
  },
}

function write([left, right], { file, loudness, kilobits }) {
  const power = left.reduce((sum, sample) => sum + sample * sample, 0) / left.length
  // Loudness is the average power in decibels below full scale: -20 asks for 0.1. It is measured
  // on the left, and both sides get the same gain, so their balance stays.
  const gain = 10 ** (loudness / 20) / Math.sqrt(power)
  const samples = new Int16Array(left.length * 2)
  for (let index = 0; index < left.length; index++) {
    // The curve of tanh bends loud peaks instead of cutting them, and keeps them within 32000,
    // which fits 16 bits. Left and right alternate, as ffmpeg expects for two channels.
    samples[index * 2] = Math.tanh(left[index] * gain) * 32_000
    samples[index * 2 + 1] = Math.tanh(right[index] * gain) * 32_000
  }
  const options = `-y -loglevel error -f s16le -ar ${RATE} -ac 2 -i - -map_metadata -1 -b:a ${kilobits}k ${folder}${file}.mp3`
  execFileSync('ffmpeg', options.split(' '), { input: Buffer.from(samples.buffer), maxBuffer: 2 ** 26 })
}

mkdirSync(folder, { recursive: true })
for (const name of process.argv.length > 2 ? process.argv.slice(2) : Object.keys(SOUNDS)) {
  write(SOUNDS[name].play(), SOUNDS[name])
}
