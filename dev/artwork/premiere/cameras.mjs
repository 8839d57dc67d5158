import { add, createChance, RATE } from './instruments.mjs'

const TURN = Math.PI * 2

/** Something small and hard strikes: noise, and the camera's body that answers. */
function tick(track, start, chance, { pitch, level, seconds }) {
  const end = 5 / seconds
  let last = 0
  add(track, start, seconds, (age) => {
    const noise = chance() - 0.5
    const bright = noise - last
    last = noise
    return level * Math.exp(-age * end) * (bright + 0.5 * Math.sin(TURN * pitch * age) * Math.exp(-age * end))
  })
}

/** The mirror goes up, the shutter opens and closes, the mirror falls. */
function shoot(track, start, chance, { pitch, level, openSeconds }) {
  tick(track, start, chance, { pitch: pitch * 0.5, level: level * 0.6, seconds: 0.018 })
  tick(track, start + 0.024, chance, { pitch, level, seconds: 0.012 })
  tick(track, start + 0.024 + openSeconds, chance, { pitch: pitch * 0.8, level: level * 0.8, seconds: 0.024 })
}

/** A flash pops, and whines while it gathers light for the next one. */
function flash(track, start, chance, level) {
  tick(track, start, chance, { pitch: 190, level: level * 0.9, seconds: 0.05 })
  add(track, start + 0.06, 1.3, (age) => {
    const part = age / 1.3
    const turn = 2600 * age + 1500 * age ** 2
    return level * 0.008 * Math.sin(Math.PI * part) * Math.sin(TURN * turn)
  })
}

/** Photographers on both sides. Each takes a few pictures in a row, then waits for the next look. */
export function photographers(seconds) {
  const chance = createChance(67)
  const track = new Float32Array(seconds * RATE)
  for (let person = 0; person < 16; person++) {
    const camera = {
      pitch: 1300 + chance() * 1900,
      level: 0.16 + 0.84 * chance() ** 2,
      openSeconds: 0.028 + chance() * 0.03,
    }
    const pace = 0.11 + chance() * 0.09
    for (let time = chance() * 2; time < seconds - 1; time += 0.7 + chance() * 2.4) {
      const pictures = 1 + Math.floor(chance() * 6)
      if (chance() < 0.4) flash(track, time, chance, camera.level)
      for (let picture = 0; picture < pictures; picture++) {
        shoot(track, time, chance, camera)
        time += pace * (0.97 + chance() * 0.06)
      }
    }
  }
  return track
}
