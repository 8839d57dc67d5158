export const RATE = 32_000
const TURN = Math.PI * 2

/** Numbers from 0 to 1 that are the same each time. */
export function createChance(seed) {
  let state = seed
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0
    return (state >>> 0) / 2 ** 32
  }
}

const pitchOf = (tone) => 440 * 2 ** (tone / 12)

/** Adds a sound that begins at `start` to the track. What rings beyond the track's end is heard at its beginning. */
export function add(track, start, seconds, sampleAt) {
  const first = Math.round(start * RATE)
  for (let index = 0; index < seconds * RATE; index++) {
    track[(first + index) % track.length] += sampleAt(index / RATE)
  }
}

/** A felt piano: `tone` in half tones from A4. */
export function strike(track, start, tone, level) {
  const pitch = pitchOf(tone)
  const ring = 2.6 * 2 ** (-tone / 24)
  add(track, start, ring * 2.6, (age) => {
    const body = [1, 0.34, 0.12, 0.05].reduce((sum, share, index) => {
      const order = index + 1
      return (
        sum + share * Math.sin(TURN * pitch * order * (1 + 0.0004 * order * order) * age) * Math.exp(-age * index * 1.6)
      )
    }, 0)
    return level * Math.min(1, age / 0.009) * Math.exp((-age * 2) / ring) * Math.min(1, (ring * 2.6 - age) / 0.1) * body
  })
}

/** Strings that swell and fade: three players a little out of tune with each other. */
export function bow(track, start, seconds, tone, level) {
  const pitch = pitchOf(tone)
  const whole = seconds + 1.8
  add(track, start, whole, (age) => {
    const swell = Math.sin((Math.PI / 2) * Math.min(1, age / 1.6, (whole - age) / 1.8)) ** 2
    let sum = 0
    for (const [index, detune] of [-0.0022, 0.0004, 0.0026].entries()) {
      const turn = TURN * pitch * (1 + detune) * age + index * 2 + 0.05 * Math.sin(TURN * 4.7 * age + index)
      sum += Math.sin(turn) + 0.3 * Math.sin(2 * turn) + 0.13 * Math.sin(3 * turn)
    }
    return (level * swell * sum) / 3
  })
}

/** A soft drum far away. */
export function knock(track, start, level) {
  add(
    track,
    start,
    0.7,
    (age) => level * Math.exp(-age * 9) * Math.sin(TURN * (52 * age + 1.6 * (1 - Math.exp(-age * 30)))),
  )
}

/** One channel becomes two in a hall: each ear hears other walls. The hall rings round from the end to the beginning. */
export function playInHall(dry, share, mellow = 0.35) {
  const ears = [
    [1487, 1733, 2011, 2311],
    [1543, 1801, 1951, 2389],
  ]
  return ears.map((walls) => {
    const wet = new Float32Array(dry.length)
    for (const wall of walls) {
      const echoes = new Float32Array(wall)
      let soft = 0
      // The first round fills the hall, the second is kept.
      for (let index = 0; index < dry.length * 2; index++) {
        const place = index % wall
        soft += (echoes[place] - soft) * mellow
        echoes[place] = dry[index % dry.length] + soft * 0.86
        if (index >= dry.length) wet[index - dry.length] += soft / walls.length
      }
    }
    return dry.map((sample, index) => sample * (1 - share) + wet[index] * share)
  })
}
