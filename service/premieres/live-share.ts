/*
 * Tells anybody with a link whether a premiere can be watched now, and hands out its stream while
 * it can. `findShowing` decides for both routes: a real evening is followed through its plan,
 * while the id of a drama's release gives a showing computed from the clock alone. The playlist is
 * given only in the state `live`, so page and stream go by the same rule.
 */
import type { PremiereLiveShareStatus } from '@/features/share/premiere-live-share'
import { findWork } from '../catalogue/works'
import { ADDRESS_MS, signMediaAddress } from '../media-addresses'
import { answerPlaylist } from './playlist-reply'
import { Refusal, success } from '../replies'
import type { Routes } from '../router'
import type { World } from '../world'

import { findEvening, placeAt, rowsOf, writeEveningPlaylist, type Evening } from './evening'

const MINUTE_MS = 60_000
/**
 * A minute more than waiting and showing together: for the last minute of each round the showing
 * is over.
 */
const LENGTH_MS = 4 * MINUTE_MS
const WAITING_MS = MINUTE_MS
const SHOWING_MS = 2 * MINUTE_MS

/** What anybody with a link may follow of an evening: its clips. */
function showingOf(evening: Evening, nowMs: number): PremiereLiveShareStatus {
  const { row, nextChangeMs } = placeAt(evening, nowMs)
  // Looks at clips alone, so the share ends with the last clip even while credits or thanks are
  // still running on the evening itself.
  const isLastOver = !rowsOf(evening).some(({ item, endMs }) => item.type === 'episode_clip' && endMs > nowMs)
  const common = { premiereId: evening.premiereId, title: evening.title, serverNow: new Date(nowMs).toISOString() }
  // `nextChangeMs` is null for an evening that is cancelled or over.
  if (isLastOver || nextChangeMs === null) return { ...common, state: 'ended', streamKey: null, nextChangeAt: null }
  const nextChangeAt = new Date(nextChangeMs).toISOString()
  // Covers the time before the start, when there is no row, as well as items between or before
  // clips.
  if (row?.item.type !== 'episode_clip') return { ...common, state: 'waiting', streamKey: null, nextChangeAt }
  return { ...common, state: 'live', streamKey: evening.premiereId, nextChangeAt }
}

/** The premiere of a drama, by its release's id. It begins anew every four minutes: a minute to wait, two to watch. */
function findShowing(world: World, premiereId = '', nowMs: number): PremiereLiveShareStatus {
  // A real evening goes first; the catalogue is asked only when there is none under this id.
  const evening = findEvening(world, premiereId)
  if (evening) return showingOf(evening, nowMs)
  const work = findWork(world, premiereId)
  if (work?.kind !== 'drama') throw new Refusal(404, 'premiere_not_found')
  // Rounds are counted from the epoch, so everybody sees the same one without any stored state. At
  // 12:06:30 UTC the round began at 12:04:00; 150,000 ms have passed, which lies between 60,000
  // and 180,000, so it is live until 12:07:00.
  const roundStartMs = nowMs - (nowMs % LENGTH_MS)
  const passedMs = nowMs - roundStartMs
  const common = { premiereId, title: work.title, serverNow: new Date(nowMs).toISOString() }
  const changeAfter = (ms: number): string => new Date(roundStartMs + ms).toISOString()
  if (passedMs < WAITING_MS) {
    return { ...common, state: 'waiting', streamKey: null, nextChangeAt: changeAfter(WAITING_MS) }
  }
  if (passedMs < WAITING_MS + SHOWING_MS) {
    const nextChangeAt = changeAfter(WAITING_MS + SHOWING_MS)
    // The start of the round is part of the key, so each round has a key of its own.
    return { ...common, state: 'live', streamKey: `${premiereId}-${roundStartMs}`, nextChangeAt }
  }
  return { ...common, state: 'ended', streamKey: null, nextChangeAt: null }
}

export const liveShareRoutes: Routes = {
  'GET /api/v1/premieres/:premiereId/live-share': ({ world, params }) =>
    success(findShowing(world, params.premiereId, Date.now())),

  'GET /api/v1/premieres/:premiereId/live-share/stitched.m3u8': ({ world, params }) => {
    // State and playlist share one reading of the clock, or a clip could end between the two.
    const nowMs = Date.now()
    const { premiereId, state } = findShowing(world, params.premiereId, nowMs)
    if (state !== 'live') throw new Refusal(404, 'not_live')
    const evening = findEvening(world, premiereId)
    if (evening) return answerPlaylist(writeEveningPlaylist(evening, nowMs))
    // Without an evening there is no growing playlist: a main playlist with a single variant
    // points to the finished film.
    const stream = signMediaAddress(`/videos/${premiereId}-e1/720p.m3u8`, nowMs + ADDRESS_MS)
    const playlist = `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=900000\n${stream}\n`
    return answerPlaylist(playlist)
  },
}
