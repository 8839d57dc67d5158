import { add, createChance, RATE } from './instruments.mjs'

/** Where the throat rings, in Hz: a, e, i, o, u and a closed mouth. */
const VOWELS = [
  [780, 1250],
  [480, 1900],
  [310, 2250],
  [500, 880],
  [340, 720],
  [260, 1100],
]

/** Rings at one pitch, which may wander. */
function createThroat(width) {
  let [last, before] = [0, 0]
  const damping = Math.exp((-Math.PI * width) / RATE)
  return (sample, pitch) => {
    const value =
      sample * (1 - damping) + 2 * damping * Math.cos((Math.PI * 2 * pitch) / RATE) * last - damping ** 2 * before
    before = last
    last = value
    return value
  }
}

/** Says something of some syllables that nobody can make out. */
function speak(track, start, chance, { pitch, level }) {
  const syllables = 4 + Math.floor(chance() * 9)
  const words = Array.from({ length: syllables }, () => ({
    vowel: VOWELS[Math.floor(chance() * VOWELS.length)],
    lift: 0.88 + chance() * 0.28,
    loud: 0.45 + chance() * 0.55,
  }))
  const pace = 0.16 + chance() * 0.08
  const throats = [createThroat(90), createThroat(140)]
  const pitches = [500, 1200]
  let turn = 0
  let tone = pitch
  add(track, start, syllables * pace, (age) => {
    const { vowel, lift, loud } = words[Math.min(syllables - 1, Math.floor(age / pace))]
    const part = (age / pace) % 1
    // A voice sinks towards the end of what it says.
    tone += (pitch * lift * (1.06 - (0.16 * age) / (syllables * pace)) - tone) * 0.0006
    turn = (turn + tone / RATE) % 1
    const breath = (chance() - 0.5) * 0.25
    const source = (turn < 0.6 ? turn / 0.6 : (1 - turn) / 0.4) - 0.5 + breath
    let sum = 0
    for (const [index, throat] of throats.entries()) {
      pitches[index] += (vowel[index] - pitches[index]) * 0.0012
      sum += throat(source, pitches[index]) * (index ? 0.6 : 1)
    }
    return sum * loud * level * Math.sin(Math.PI * part) ** 0.7
  })
}

/** Somebody is glad to see who comes: one long vowel that rises and falls. */
function cheer(track, start, chance, level) {
  const seconds = 0.7 + chance() * 1.1
  const pitch = 260 + chance() * 260
  const [from, to] = chance() < 0.6 ? [VOWELS[4], VOWELS[3]] : [VOWELS[0], VOWELS[1]]
  const throats = [createThroat(110), createThroat(160)]
  const wobble = 5 + chance() * 2
  let turn = 0
  add(track, start, seconds, (age) => {
    const part = age / seconds
    const lift = 0.8 + 0.5 * Math.sin(Math.PI * Math.min(1, part * 1.15)) + 0.015 * Math.sin(Math.PI * 2 * wobble * age)
    turn = (turn + (pitch * lift) / RATE) % 1
    const source = (turn < 0.6 ? turn / 0.6 : (1 - turn) / 0.4) - 0.5 + (chance() - 0.5) * 0.4
    const [low, high] = throats.map((throat, index) => throat(source, from[index] + (to[index] - from[index]) * part))
    return (low + high * 1.8) * level * Math.sin(Math.PI * part) ** 0.5
  })
}

/** Two hands: a short burst of noise that rings where the palms are hollow. */
function clap(track, start, chance, { pitch, level }) {
  const palms = createThroat(620)
  add(track, start, 0.06, (age) => palms((chance() - 0.5) * Math.exp(-age * 110), pitch) * level)
}

/** People behind the ropes: they talk, clap in waves, and cheer at the guests who walk by. */
export function welcome(seconds) {
  const chance = createChance(41)
  const track = murmur(seconds)
  for (let index = 0; index < seconds * 2.2; index++) {
    cheer(track, chance() * seconds, chance, 0.2 + 0.7 * chance() ** 3)
  }
  for (let person = 0; person < 46; person++) {
    const hands = { pitch: 900 + chance() * 1500, level: 2.6 + 9 * chance() ** 3 }
    const pace = 0.19 + chance() * 0.09
    for (let time = chance() * pace; time < seconds; time += pace * (0.94 + chance() * 0.12)) {
      // One wave of applause after the other, and never quite silent.
      const wave = 0.3 + 0.7 * Math.sin((Math.PI * 2 * time) / seconds + person * 0.05) ** 2
      clap(track, time, chance, { ...hands, level: hands.level * wave })
    }
  }
  return track
}

/** People who wait and talk, some near, most far away. It goes round without a seam. */
export function murmur(seconds) {
  const chance = createChance(23)
  const track = new Float32Array(seconds * RATE)
  for (let person = 0; person < 34; person++) {
    const isLow = chance() < 0.5
    const voice = { pitch: (isLow ? 95 : 175) + chance() * 60, level: 0.25 + 0.75 * chance() ** 3 }
    for (let time = chance() * 3; time < seconds - 0.5; time += 2 + chance() * 4) speak(track, time, chance, voice)
  }
  return track
}
