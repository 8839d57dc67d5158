/*
 * Turns a failed request for a first page into a flat, frozen record and passes it to the
 * diagnostics writer. Building and writing are separate calls, so the record exists before
 * anything is written.
 */
import { writeVideoDiagnostic } from '@/platform/video-diagnostics'
import type { FeedFailure } from './fetch-feed'
import type { FeedFailureContext } from './home-feed-core'

/**
 * A kind that isn't listed here is recorded as 'unknown_error', so a new kind must be added to
 * appear under its own name.
 */
const KNOWN_CODES = [
  'unauthorized',
  'forbidden',
  'not_found',
  'conflict',
  'rate_limited',
  'validation_error',
  'refresh_failed',
  'refresh_replay_detected',
  'refresh_token_expired',
  'network_error',
  'timeout',
  'aborted',
  'unknown_error',
  'decode',
]

export type FeedFailureRecord = ReturnType<typeof describeFeedFailure>

/** What is told of a first page that didn't come. */
export function describeFeedFailure(failure: FeedFailure, context: FeedFailureContext, networkType: string) {
  const { kind, status, phase } = failure
  // A status outside 100 to 599, such as 0, becomes null. An elapsed time of 12.6 is written as
  // 13, and -4 as 0.
  return Object.freeze({
    type: 'feed-request-failed',
    atUnixMs: Date.now(),
    requestSequence: context.sequence,
    feedType: context.tab,
    cacheState: context.isListShown ? 'hit' : 'miss',
    elapsedMs: Math.max(0, Math.round(context.elapsedMs)),
    failurePhase: phase,
    errorCode: KNOWN_CODES.includes(kind) ? kind : 'unknown_error',
    httpStatus: status !== null && status >= 100 && status <= 599 ? status : null,
    networkType,
  })
}

export const writeFeedFailure = (record: FeedFailureRecord): void =>
  writeVideoDiagnostic('home', 'features/consume/use-home-feed-page:227', record)
