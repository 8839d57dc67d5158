import { monotonicNowMs } from '@/platform/clock'
import { captureAnalyticsActor } from './analytics-actor'

const LIFE_MS = 60_000

/** The viewing in the feed that opened the player. */
export interface HomePlaybackHandoff {
  readonly sessionId: string
  readonly releaseId: string
  /** Null when the feed left the choice to the player. */
  readonly episodeId: string | null
  isCurrent(): boolean
}

let waiting: (HomePlaybackHandoff & { expiresAtMs: number }) | undefined

/** Called by the feed when it opens the player. Gives the session id, which travels in the player's address. */
export function stashHomePlaybackHandoff(
  sessionId: string | null,
  releaseId: string,
  episodeId?: string | null,
): string | null {
  const actor = sessionId ? captureAnalyticsActor() : null
  waiting =
    sessionId && actor
      ? {
          sessionId,
          releaseId,
          episodeId: episodeId || null,
          isCurrent: actor.isCurrent,
          expiresAtMs: monotonicNowMs() + LIFE_MS,
        }
      : undefined
  return waiting?.sessionId ?? null
}

/** Gives it once, and only to the player that was opened for this very video. */
export function takeHomePlaybackHandoff(
  sessionId: string,
  releaseId: string,
  episodeId?: string | null,
): HomePlaybackHandoff | null {
  if (waiting?.sessionId !== sessionId) return null
  const { expiresAtMs, ...handoff } = waiting
  waiting = undefined
  const isMeant = handoff.releaseId === releaseId && handoff.episodeId === (episodeId || null)
  return isMeant && monotonicNowMs() < expiresAtMs && handoff.isCurrent() ? handoff : null
}
