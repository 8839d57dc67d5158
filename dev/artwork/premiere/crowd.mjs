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
