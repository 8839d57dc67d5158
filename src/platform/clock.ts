import { onAppVisibility } from './app-visibility'

/** Milliseconds that only grow, whatever the phone's clock is set to. Only the difference of two readings means anything. */
export const monotonicNowMs = (): number => performance.now()

const wallOriginMs = (): number => Date.now() - monotonicNowMs()

/** The server's time when `monotonicNowMs` reads 0. NaN before the first answer. */
let serverOriginMs = Number.NaN
/** Since the last answer the app was away, and the phone's clock has told for how long. It may also have been set. */
let isGuessed = false

/** The server's time, for every end and beginning that it has set. The phone's own clock may be minutes off, or days. */
export const serverNowMs = (): number => serverOriginMs + monotonicNowMs() || Date.now()

/** Otherwise nobody can say what is old, or over: before the first answer, and after a pause before the next one. */
export const isServerTimeKnown = (): boolean => !Number.isNaN(serverOriginMs) && !isGuessed

/** Headers tell only the second. */
const PRECISION_MS = 1000

/**
 * An answer tells what time it was when it was written: between the sending of its request and now. Of what is possible the earliest
 * is taken, since servers refuse what comes from the future. With each answer it comes closer.
 */
export function noteServerTime(toldMs: number, sentAtMs: number): void {
  if (!toldMs) return
  const earliestMs = toldMs - monotonicNowMs()
  const isPossible = serverOriginMs <= toldMs + PRECISION_MS - sentAtMs
  serverOriginMs = isPossible ? Math.max(serverOriginMs, earliestMs) : earliestMs
  isGuessed = false
}

export function noteAnswerDate(headers: Headers, sentAtMs: number): void {
  // What a cache has kept tells the time of long ago.
  if (headers.has('last-modified') || headers.has('age')) return
  noteServerTime(Date.parse(headers.get('date') ?? ''), sentAtMs)
}

/**
 * When something was by the server's clock that `Date.now()` has stamped, to compare it with what the server tells. Since that is
 * known only to the second, a clock that is about right counts as right.
 */
export function serverTimeOf(stampMs: number): number {
  const behindMs = Math.round(serverNowMs() - Date.now())
  return Math.abs(behindMs) < 2 * PRECISION_MS ? stampMs : stampMs + behindMs
}

/** For tests. */
export const forgetServerTime = (): void => void (serverOriginMs = Number.NaN)

/** What the phone's clock showed then, when the app was last left or opened again. */
let seenOriginMs = wallOriginMs()

// The clock that only grows stands still while the phone sleeps. Until the next answer the phone's own tells how long that was.
onAppVisibility((visibility) => {
  const originMs = wallOriginMs()
  if (visibility === 'visible') {
    const sleptMs = Math.max(0, originMs - seenOriginMs)
    serverOriginMs += sleptMs
    isGuessed ||= sleptMs > PRECISION_MS
  }
  seenOriginMs = originMs
})

const firstReads = new Map<number, number>()

/**
 * How long ago something was that `Date.now()` has stamped, also before a restart. Since then the phone's clock may have been
 * set back: a stamp from the future counts as made when it is first read.
 */
export function ageMs(stampMs: number): number {
  const nowMs = Date.now()
  const madeAtMs = Math.min(stampMs, firstReads.get(stampMs) ?? stampMs)
  if (madeAtMs > nowMs) firstReads.set(stampMs, nowMs)
  return Math.max(0, nowMs - madeAtMs)
}

/**
 * Whether something may be deleted for its age. It has two stamps, of `Date.now()` and of `serverNowMs()`, and has to be old by both:
 * either clock may have been wrong for a while. What older versions have stored has only the first.
 */
export const hasOutlived = (lifeMs: number, stampMs: number, serverStampMs = stampMs): boolean =>
  isServerTimeKnown() && Math.min(ageMs(stampMs), serverNowMs() - serverStampMs) > lifeMs

/** Gives the call that stops the timer. */
export function startTimer(action: () => void, delayMs: number): () => void {
  const timer = setTimeout(action, delayMs)
  return () => clearTimeout(timer)
}

/** What the phone's clock showed when `monotonicNowMs` read 0. */
export const readTimeOriginMs = (): number => performance.timeOrigin
