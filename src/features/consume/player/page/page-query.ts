/*
 * Turns the raw strings of the page's address into typed values, with empty strings, null or
 * undefined where something is missing or doesn't count. Minor mode and the feed as source decide
 * which of them are honoured.
 */
import { isVideoDiagnosticsOn } from '@/platform/video-diagnostics'

const TAP_LIFETIME_MS = 60_000

export interface PlayerPageQuery {
  releaseId: string
  episodeId: string
  shareToken: string | null
  isFromHome: boolean
  isCleanMode: boolean
  isSample: boolean
  homePlaybackSessionId: string
  /** Only a whole number of ms counts, and only from the feed. */
  resumePositionMs: number | null
  commentId: string
  homeEntryTapAt?: number
  entryVideoToken: string
}

type RawQuery = Readonly<Record<string, string | undefined>>

/** Reads how the player was opened. A share token opens works in minor mode alone; sample data only without it. */
export function readPlayerPageQuery(raw: RawQuery, isMinorMode: boolean): PlayerPageQuery {
  const isSample = !isMinorMode && raw.visualSeed === '1'
  const releaseId = raw.releaseId || raw.id || (isSample ? 'demo-release-1' : '')
  const episodeId = raw.episodeId || (isSample ? 'episode-2' : '')
  const isFromHome = raw.source === 'home-feed'
  // A missing value becomes NaN and "1500.5" isn't whole, so both end as null. "0" does too, as
  // there is nothing to resume.
  const resumePositionMs = Number(raw.resumePositionMs)
  const mayResume = isFromHome && releaseId && episodeId && Number.isSafeInteger(resumePositionMs)
  return {
    releaseId,
    episodeId,
    isFromHome,
    isSample,
    shareToken: (isMinorMode && raw.t) || null,
    isCleanMode: raw.clean === '1',
    homePlaybackSessionId: raw.homePlaybackSessionId ?? '',
    resumePositionMs: mayResume && resumePositionMs > 0 ? resumePositionMs : null,
    commentId: raw.commentId?.trim() ?? '',
    homeEntryTapAt: tapTimeOf(raw.homeEntryTapAt),
    entryVideoToken: raw.entryVideo ?? '',
  }
}

function tapTimeOf(raw: string | undefined): number | undefined {
  // An empty string would turn into 0, hence NaN, which fails both comparisons. A tap 59,999 ms
  // ago counts; one 60,000 ms ago or in the future doesn't.
  const tappedAt = Number(raw || Number.NaN)
  const ageMs = Date.now() - tappedAt
  return isVideoDiagnosticsOn() && ageMs >= 0 && ageMs < TAP_LIFETIME_MS ? tappedAt : undefined
}
