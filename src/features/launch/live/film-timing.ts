import { monotonicNowMs } from '@/platform/clock'

/** Being so late, or so early, is noticed by two people who talk about a film. */
const TOLERANCE_SECONDS = 2
const CORRECTION_PAUSE_MS = 10_000
/** A film that would begin so early begins with its first picture. */
const FROM_START_SECONDS = 1.5

/** What hasn't been measured yet is taken for this: whether it takes no time or three seconds, the film is near enough. */
const USUAL_START_SECONDS = 1
const USUAL_SEEK_SECONDS = 1.5

/** A start that takes longer was held up by the network, and will be quicker the next time. */
const LONGEST_DELAY_SECONDS = 4

/** Keeps a film at the second that everybody sees. Phones need their time for a start and for a seek, and learn it here. */
export function createFilmTiming(now: () => number = monotonicNowMs) {
  const starts = createDelay(now, USUAL_START_SECONDS)
  const seeks = createDelay(now, USUAL_SEEK_SECONDS)
  let lastCorrectionMs = -Infinity

  return {
    /** Where to begin, so that the first picture is on time. */
    beginStart(second: number): number {
      starts.begin()
      const target = second + starts.seconds()
      return target < FROM_START_SECONDS ? 0 : target
    },
    /** Where to seek; null while the film is near enough, or has just been corrected. */
    beginCorrection(second: number, positionSeconds: number): number | null {
      if (Math.abs(second - positionSeconds) < TOLERANCE_SECONDS) return null
      if (now() - lastCorrectionMs < CORRECTION_PAUSE_MS) return null
      lastCorrectionMs = now()
      const target = second + seeks.seconds()
      // To the place where the film already is, it can't be measured.
      if (Math.abs(target - positionSeconds) >= 1) seeks.begin()
      return target
    },
    /** Pictures move, after a start or a seek. */
    notePicture(): void {
      starts.end()
      seeks.end()
    },
    /** What has begun will show no picture any more. */
    forget(): void {
      starts.drop()
      seeks.drop()
    },
  }
}

/** How long something takes: the mean of the last two times, or the shorter one if the other was twice as long. */
function createDelay(now: () => number, usualSeconds: number) {
  let beganAtMs: number | null = null
  let lastTwo = [usualSeconds]

  return {
    begin: () => void (beganAtMs = now()),
    drop: () => void (beganAtMs = null),
    end(): void {
      if (beganAtMs !== null) lastTwo = [...lastTwo, (now() - beganAtMs) / 1000].slice(-2)
      beganAtMs = null
    },
    seconds(): number {
      const [one = 0, other = one] = lastTwo
      const shorter = Math.min(one, other)
      const usual = Math.max(one, other) >= 2 * shorter ? shorter : (one + other) / 2
      return Math.min(usual, LONGEST_DELAY_SECONDS)
    },
  }
}
