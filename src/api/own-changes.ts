import { readBuildSetting } from '@/lib/build-settings'
import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'
import { failureFacts, isOutcomeUnknown, isStillAtIt } from './api-client-error'

/**
 * How far the copies may be behind from which some platforms answer reads. A read that follows a change waits for them, so no
 * feature needs to tell older answers from newer ones.
 */
export const copies = { lagMs: Number(readBuildSetting('LUMO_READ_LAG_MS')) || 0, lastChangeMs: -Infinity }

/**
 * For how long a server may still be at work on a write whose answer was lost. Whoever asks sooner what became of it would hear "no",
 * so reads wait until then.
 */
export const losses = { atWorkMs: 1000, lastLossMs: -Infinity }

/** What is changed all the time, or told in the background. No read waits for these. A star stands for an id. */
const CHANGED_ALL_THE_TIME = [
  'points/rewards/(watch|referral-click)|reading-progress|consumption|releases/*/(chapters|episodes|videos)|minor-mode/viewing',
  'ad-events|events|playback-analytics|creation/metrics|creation/chats/*/read-aloud|upload-sessions/*/parts',
  'premieres/*/(live-events|danmaku|signatures|poster-share-events)|watch-parties/*/(events|commands)',
]
const isChangedAllTheTime = new RegExp(
  `/api/v\\d+/(${CHANGED_ALL_THE_TIME.join('|').replaceAll('*', '[^/?]+')})(?![^/:?])`,
)

/** A POST that only asks, as for a price or for pictures. */
const onlyAsks = /[/-](query|preview|quote)(?![^?])/

/** Call it when the server has taken a write, or may have. The request client does so by itself. `failure` says why it has failed. */
export function noteOwnChange(path: string, failure?: unknown): void {
  if (isChangedAllTheTime.test(path) || onlyAsks.test(path)) return
  if (copies.lagMs > 0) copies.lastChangeMs = monotonicNowMs()
  if (losses.atWorkMs > 0 && mayBeAtWork(failure)) losses.lastLossMs = monotonicNowMs()
}

/** Nobody has answered, or only somebody on the way. What the app has broken off by itself is not asked about. */
function mayBeAtWork(failure: unknown): boolean {
  const { status, code } = failureFacts(failure)
  if (status !== undefined) return [408, 502, 504].includes(status) || isStillAtIt(failure)
  const isBrokenOff = code === 'aborted' || (failure instanceof Error && failure.name === 'AbortError')
  return failure !== undefined && !isBrokenOff && isOutcomeUnknown(failure)
}

/** Ends when the server has done what it may still be at, and every copy knows of the last change. Nothing: so it is now. */
export function waitForOwnChanges(): Promise<void> | undefined {
  const restMs = Math.max(
    restOf(copies.lastChangeMs, copies.lagMs),
    restOf(losses.lastLossMs, losses.atWorkMs + copies.lagMs),
  )
  return restMs > 0 ? pause(restMs) : undefined
}

/** A stamp from the future counts for nothing. */
function restOf(stampMs: number, spanMs: number): number {
  const sinceMs = monotonicNowMs() - stampMs
  return sinceMs >= 0 ? spanMs - sinceMs : 0
}
