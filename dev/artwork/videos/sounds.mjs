const RATE = 32_000
const PI2 = Math.PI * 2

/** Noise that always sounds the same. */
function createNoise(seed) {
  let state = seed
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0
    return state / 2 ** 31
  }
}

/** Lets pass what is slower than `cutoff` Hz. */
function createLowPass(cutoff) {
  const share = 1 - Math.exp((-PI2 * cutoff) / RATE)
  let value = 0
  return (sample) => (value += (sample - value) * share)
}

/** Noise between two pitches: rain, wind, waves, a crowd far away. */
function createHiss({ from, to, level, swell = 0, seconds = 4, seed = 1 }) {
  const noise = createNoise(seed)
  const [high, low, again] = [createLowPass(to), createLowPass(from), createLowPass(to)]
  return (time) => {
    const sample = again(high(noise()))
    return (sample - low(sample)) * level * (1 - swell / 2 + (swell / 2) * Math.sin((PI2 * time) / seconds))
  }
}

/** Soft notes, `[seconds, pitch in half tones from A4]`, each of which rings out. */
function createNotes({ notes, level, ring = 2.4, overtone = 0.3 }) {
  return (time) => {
    let sum = 0
    for (const [start, tone] of notes) {
      const age = time - start
      if (age < 0 || age > ring * 3) continue
      const turn = PI2 * 440 * 2 ** (tone / 12) * age
      const loud = Math.min(1, age / 0.012) * Math.exp(-age / (ring / 2))
      sum += loud * (Math.sin(turn) + overtone * Math.sin(turn * 2) * Math.exp(-age * 3))
    }
    return sum * level
  }
}

/** A low chord under everything. */
function createHum({ tones, level }) {
  return (time) =>
    tones.reduce((sum, tone, index) => {
      const pitch = 440 * 2 ** (tone / 12)
      return sum + Math.sin(PI2 * pitch * time) * (0.7 + 0.3 * Math.sin(time * (0.7 + index * 0.31)))
    }, 0) * level
}

/** Knocks in a steady rhythm, such as wheels on rails, steps or a heart. */
function createKnocks({ beats, every, pitch, level }) {
  const noise = createNoise(7)
  const soft = createLowPass(pitch * 3)
  return (time) => {
    const grain = soft(noise())
    return beats.reduce((sum, beat) => {
      const age = (time - beat + every * 100) % every
      return sum + Math.exp(-age * 24) * (Math.sin(PI2 * pitch * age) + grain * 2) * level
    }, 0)
  }
}

const KINDS = { hiss: createHiss, notes: createNotes, hum: createHum, knocks: createKnocks }

/** One channel of 16 bits a sample. `parts` are `[kind, options]`. */
export function compose(parts, seconds) {
  const voices = parts.map(([kind, options]) => KINDS[kind](options))
  const samples = new Int16Array(RATE * seconds)
  for (let index = 0; index < samples.length; index++) {
    const time = index / RATE
    const edge = Math.min(1, time / 0.05, (seconds - time) / 0.05)
    const sum = voices.reduce((total, voice) => total + voice(time), 0)
    samples[index] = Math.tanh(sum * edge) * 30_000
  }
  return Buffer.from(samples.buffer)
}
