import {
  filmOfItem,
  filmOfStream,
  isStitchedProgram,
  playbackKeyOf,
  secondsOf,
  type LiveSessionState,
} from './live-session'
import type { ProgramMediaIdentity } from './media-source-decode'
import { sceneForLiveState, type LiveScene } from './scenes'
import { stitchedTimeline } from './stitched-timeline'

/** What the player last told, and when on the server's clock. */
export interface FilmReport {
  /** Of what is bound. */
  key: string | null
  state: string
  positionSeconds: number
  firstFrameObserved: boolean
  reportedAtMs: number
}

export interface EveningFacts {
  state: LiveSessionState
  /** False while a speech has the room. */
  canPlayMedia: boolean
  film: FilmReport
}

/** The film that is on, and its second that everybody sees now. It runs on until the server tells of the next one. */
export interface PlaybackPlan {
  film: ProgramMediaIdentity
  key: string
  source: 'item' | 'stitched'
  second: number
}

/** The playlist grows with the clock, so a player can't be nearer to its end. */
export const STITCHED_DELAY_SECONDS = 3
/** A start takes some time, and begins so much earlier. */
const START_LEAD_SECONDS = 1
const STREAM_START_MS = (STITCHED_DELAY_SECONDS - START_LEAD_SECONDS) * 1000
/** So long may the end of the stream be watched while the credits have begun. */
const TAIL_MS = 4000
/** The last second is given this long: no player tells of the very end in time. */
const CLOSING_MS = 650
const LONGEST_TIMER_MS = 2_147_483_647

/** Null when no film should be on. */
export function planPlayback(facts: EveningFacts, serverNowMs: number): PlaybackPlan | null {
  const { state, canPlayMedia } = facts
  if (!state.connected || !canPlayMedia) return null
  if (isStitchedProgram(state.program)) return planStream(facts, serverNowMs)
  const { currentItem: item, premiereId } = state
  const film = item && filmOfItem(premiereId, item)
  if (!film) return null
  const second = Math.max(0, (serverNowMs - Date.parse(item.itemStartAt)) / 1000)
  return { film, key: playbackKeyOf(film), source: 'item', second }
}

function planStream(facts: EveningFacts, serverNowMs: number): PlaybackPlan | null {
  const { state } = facts
  const second = streamSecond(state, serverNowMs)
  if (second === null || second < -START_LEAD_SECONDS || !isStreamOn(facts, serverNowMs)) return null
  const film = filmOfStream(state)
  return { film, key: playbackKeyOf(film), source: 'stitched', second: Math.max(0, second) }
}

/** Below 0 until the first picture is due. */
function streamSecond(state: LiveSessionState, serverNowMs: number): number | null {
  const { currentItem: item } = state
  const timeline = stitchedTimeline(state)
  const start = item && timeline.startSeconds.get(item.programItemId)
  if (!item || start === undefined || start === null) return null
  const passed = (serverNowMs - Date.parse(item.itemStartAt)) / 1000
  return start + passed - STITCHED_DELAY_SECONDS
}

function isStreamOn(facts: EveningFacts, serverNowMs: number): boolean {
  const { currentItem: item, stagePresentation } = facts.state
  if (!item) return false
  if (!stagePresentation) return filmOfItem(facts.state.premiereId, item) !== null
  const endMs = screeningEndMs(facts.state)
  return endMs !== null && (serverNowMs < endMs || isTailOn(facts, serverNowMs))
}

/** When the last clip of a stage presentation ends; null while neither a clip nor the credits are on. */
function screeningEndMs({ currentItem: item, program, stagePresentation }: LiveSessionState): number | null {
  if (!stagePresentation || !item) return null
  if (item.type === 'credits') return Date.parse(item.itemStartAt)
  if (item.type !== 'episode_clip') return null
  const laterClips = program.filter(({ type, sequence }) => type === 'episode_clip' && sequence > item.sequence)
  return Date.parse(item.itemEndAt) + secondsOf(laterClips) * 1000
}

/** Asks the clock alone: a last clip that grows brings the film back. */
export function isScreeningOver({ state }: Pick<EveningFacts, 'state'>, serverNowMs: number): boolean {
  const endMs = screeningEndMs(state)
  return endMs !== null && serverNowMs >= endMs
}

/** Viewers see the film to its end, which comes a little later than on the clock. */
export function isTailOn({ state, canPlayMedia, film }: EveningFacts, serverNowMs: number): boolean {
  const endMs = screeningEndMs(state)
  if (endMs === null || serverNowMs < endMs || serverNowMs >= endMs + TAIL_MS) return false
  const isWatched = film.firstFrameObserved && ['playing', 'buffering'].includes(film.state)
  if (!canPlayMedia || !isWatched || film.key !== playbackKeyOf(filmOfStream(state))) return false
  const leftSeconds = secondsToClose(state, film)
  return leftSeconds > 1 || (leftSeconds > 0 && serverNowMs < film.reportedAtMs + CLOSING_MS)
}

const secondsToClose = (state: LiveSessionState, { positionSeconds }: FilmReport): number =>
  (stitchedTimeline(state).closeAtSeconds ?? Infinity) - positionSeconds

export function sceneOf(facts: EveningFacts, serverNowMs: number): LiveScene {
  if (isTailOn(facts, serverNowMs)) return 'live-viewer'
  const scene = sceneForLiveState(facts.state)
  return scene === 'live-viewer' && isScreeningOver(facts, serverNowMs) ? 'credits' : scene
}

export type DisplayPhase = 'interactive' | 'drama' | 'curtain_call' | 'theater'

/**
 * People may send things from a clip's first picture until no clip is on. `before` is the phase until now: a film that
 * buffers or is bound again takes no half-written words away.
 */
export function displayPhaseOf(facts: EveningFacts, serverNowMs: number, before: DisplayPhase): DisplayPhase {
  const { state, film } = facts
  if (isScreeningOver(facts, serverNowMs)) return 'drama'
  if (state.serverState === 'ended') return 'curtain_call'
  if (state.serverState !== 'live') return 'theater'
  const clip = clipOn(state, serverNowMs)
  const hasPicture = film.state === 'playing' && film.firstFrameObserved && film.key === keyOn(state)
  const isOpen =
    clip === 'now' ? hasPicture || before === 'interactive' : clip === 'between' && before === 'interactive'
  return isOpen ? 'interactive' : 'drama'
}

/** Of what should be on. The film before it may still be playing. */
function keyOn(state: LiveSessionState): string | null {
  const { program, currentItem, premiereId } = state
  const film = isStitchedProgram(program) ? filmOfStream(state) : currentItem && filmOfItem(premiereId, currentItem)
  return film && playbackKeyOf(film)
}

/** Names the clip whose pictures are due; null for none. */
export function clipSeenAt(state: LiveSessionState, serverNowMs: number): string | null {
  const { program, currentItem } = state
  if (!isStitchedProgram(program)) return currentItem?.type === 'episode_clip' ? currentItem.programItemId : null
  const second = streamSecond(state, serverNowMs) ?? -1
  const clips = stitchedTimeline(state).episodeIntervals
  const place = clips.findIndex(({ startSeconds, endSeconds }) => second >= startSeconds && second < endSeconds)
  return place < 0 ? null : String(place)
}

function clipOn(state: LiveSessionState, serverNowMs: number): 'now' | 'between' | 'none' {
  const isWholeStream = isStitchedProgram(state.program) && !state.stagePresentation
  if (!isWholeStream) return state.currentItem?.type === 'episode_clip' ? 'now' : 'none'
  const second = streamSecond(state, serverNowMs)
  const { episodeIntervals, closeAtSeconds } = stitchedTimeline(state)
  if (second === null || closeAtSeconds === null || second >= closeAtSeconds) return 'none'
  return episodeIntervals.some((clip) => second >= clip.startSeconds && second < clip.endSeconds) ? 'now' : 'between'
}

/** In how many milliseconds the clock alone changes what should be; null if it never does. */
export function nextLookMs({ state, film }: EveningFacts, serverNowMs: number): number | null {
  const { currentItem, effectiveStartAt, serverState } = state
  const endMs = screeningEndMs(state)
  const moments = [
    serverState === 'scheduled' && effectiveStartAt ? Date.parse(effectiveStartAt) : Number.NaN,
    currentItem ? Date.parse(currentItem.itemEndAt) : Number.NaN,
    currentItem ? Date.parse(currentItem.itemStartAt) + STREAM_START_MS : Number.NaN,
    ...(endMs === null ? [] : [endMs, endMs + TAIL_MS]),
    endMs !== null && serverNowMs >= endMs ? film.reportedAtMs + CLOSING_MS : Number.NaN,
  ]
  const nextMs = Math.min(...moments.filter((moment) => moment > serverNowMs))
  return Number.isFinite(nextMs) ? Math.min(nextMs - serverNowMs, LONGEST_TIMER_MS) : null
}
