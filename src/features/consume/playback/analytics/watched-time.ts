import type { PlayerSnapshot } from '@/components/consume/player-types'

/** A day. Nothing that is told of a session is longer. */
export const MAX_DURATION_MS = 86_400_000
/** Progress comes several times a second; after a longer gap nobody knows what was seen. */
const MAX_STEP_MS = 2500
/** A video that ends this close to its last progress was watched to its end. */
const END_TOLERANCE_MS = 1500

interface Sample {
  atMs: number
  positionMs: number
  generation: number
  progressSequence: number
}

export interface WatchMoment {
  nowMs: number
  isSeeking: boolean
  /** 0 while unknown. */
  durationMs: number
}

/** Fast playback and late reports included; a longer step is a jump. */
const isPlausible = (advanceMs: number, elapsedMs: number): boolean => advanceMs > 0 && advanceMs <= 2 * elapsedMs + 250

function isNaturalStep(from: Sample, to: Sample): boolean {
  const elapsedMs = to.atMs - from.atMs
  if (from.generation !== to.generation || elapsedMs <= 0 || elapsedMs > MAX_STEP_MS) return false
  return isPlausible(to.positionMs - from.positionMs, elapsedMs)
}

/** Adds up the time in which a video really played. Seeks, jumps and pictures that stand still don't count. */
export function createWatchedTime() {
  let totalMs = 0
  let lastSample: Sample | undefined
  /** The last sample that playing led to. It outlives a pause, since a video may pause at its very end. */
  let lastAdvance: Sample | undefined

  function take(sample: Sample): void {
    const previous = lastSample
    const isKnown = previous?.generation === sample.generation && previous.progressSequence === sample.progressSequence
    if (isKnown) return
    lastSample = sample
    lastAdvance = previous && isNaturalStep(previous, sample) ? sample : undefined
    if (previous && lastAdvance) totalMs += sample.atMs - previous.atMs
  }

  /** Tells whether the video was watched to its end, and then counts what came after the last progress. */
  function finish(generation: number, { nowMs, durationMs }: WatchMoment, previous: Sample | undefined): boolean {
    if (lastAdvance?.generation !== generation || durationMs <= 0) return false
    const elapsedMs = nowMs - lastAdvance.atMs
    const remainingMs = durationMs - lastAdvance.positionMs
    if (!(elapsedMs >= 0 && elapsedMs <= MAX_STEP_MS) || remainingMs > END_TOLERANCE_MS) return false
    if (previous === lastAdvance && isPlausible(remainingMs, elapsedMs)) totalMs += elapsedMs
    return true
  }

  return {
    totalMs: () => totalMs,

    /** Gives true when the video has just been watched to its end. */
    observe(player: PlayerSnapshot, moment: WatchMoment): boolean {
      const { state, generation, progressSequence } = player
      const positionMs = 1000 * player.positionSeconds
      const isShown = player.firstFrameObserved && !moment.isSeeking
      if (isShown && state === 'playing' && Number.isFinite(positionMs) && Number.isFinite(moment.nowMs)) {
        take({ atMs: moment.nowMs, positionMs, generation, progressSequence })
        return false
      }
      const previous = lastSample
      lastSample = undefined
      if (moment.isSeeking || (state !== 'paused' && state !== 'ended')) lastAdvance = undefined
      return isShown && state === 'ended' && finish(generation, moment, previous)
    },

    /** What comes next does not continue what was seen before. */
    interrupt(): void {
      lastSample = undefined
      lastAdvance = undefined
    },
  }
}
