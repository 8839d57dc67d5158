/*
 * Remembers for a few seconds which episodes were left, so that coming back can be told from a new
 * start. remember files a departure under its episode id, and find gives it back only for the same
 * release and session and before untilMs. No timer runs: old entries go when find meets them or
 * when newer ones push them out.
 */
import { serverNowMs } from '@/platform/clock'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'

const KEPT_MS = 6000
const EXPIRY_MARGIN_MS = 2000
const MAX_DEPARTURES = 2

export interface EpisodeDeparture {
  releaseId: string
  sessionKey: string
  untilMs: number
  expiresAt: string
}

export interface EpisodeDepartures {
  remember(releaseId: string, descriptor: PlaybackDescriptor): void
  /** Nothing for an episode that was left too long ago, or in another session. */
  find(releaseId: string, episodeId: string): EpisodeDeparture | undefined
  /**
   * Tells only that an entry is there; time, session and release are checked by find.
   */
  has(episodeId: string): boolean
  forget(releaseId: string, episodeId: string): void
  clear(): void
}

/** The episodes that were left a moment ago: swiping back goes on with the same watching. */
export function createEpisodeDepartures(sessionKey: () => string): EpisodeDepartures {
  // In the order in which they were left.
  const departures = new Map<string, EpisodeDeparture>()

  function remember(releaseId: string, { episodeId, purpose, expiresAt }: PlaybackDescriptor): void {
    // Addresses that end in 5 s keep a departure for 3 s instead of 6. An unreadable date gives
    // NaN, which the negated comparison below turns away as well.
    const untilMs = Math.min(serverNowMs() + KEPT_MS, Date.parse(expiresAt) - EXPIRY_MARGIN_MS)
    if (!episodeId || purpose !== 'full_episode' || !(untilMs > serverNowMs())) return
    // A Map keeps the place of a key that is set again, so it is deleted first to become the
    // newest.
    departures.delete(episodeId)
    departures.set(episodeId, { releaseId, sessionKey: sessionKey(), untilMs, expiresAt })
    const [oldest] = departures.keys()
    if (departures.size > MAX_DEPARTURES && oldest !== undefined) departures.delete(oldest)
  }

  function find(releaseId: string, episodeId: string): EpisodeDeparture | undefined {
    const departure = departures.get(episodeId)
    if (!departure) return undefined
    const isCurrent = departure.sessionKey === sessionKey() && serverNowMs() < departure.untilMs
    if (isCurrent && departure.releaseId === releaseId) return departure
    departures.delete(episodeId)
    return undefined
  }

  return {
    remember,
    find,
    has: (episodeId) => departures.has(episodeId),
    forget(releaseId, episodeId) {
      if (departures.get(episodeId)?.releaseId === releaseId) departures.delete(episodeId)
    },
    clear: () => departures.clear(),
  }
}
