/*
 * Gets the addresses of films before their turn and hands each out once. `lookAhead` asks for the
 * film that comes next, or has a stitched stream prepared; `take` gives an answer that is there,
 * or asks and returns undefined until `onAnswer` tells that it came. Both share the maps of the
 * current visit, so a film already asked for ahead isn't asked for twice. `reset` begins a new
 * visit.
 */
import { monotonicNowMs } from '@/platform/clock'
import type { PremiereLiveRuntime } from '../live-runtime'
import { filmOfItem, filmOfStream, isStitchedProgram, playbackKeyOf, type LiveSessionState } from './live-session'
import type { ProgramMediaIdentity } from './media-source-decode'
import type { PlaybackPlan } from './playback-plan'
import type { ProgramItem } from './program-decode'
import type { StageSource } from './stage-player'

type Road = Pick<
  PremiereLiveRuntime,
  'resolvePlaybackDescriptor' | 'resolveStitchedManifestUrl' | 'prepareStitchedManifest'
>

/** So long before it begins the first film is asked for, and each later one. */
const AHEAD_OF_START_MS = 30_000
const AHEAD_OF_ITEM_MS = 10_000
/**
 * Also the pause before a film that had no address ahead of its time is asked for again.
 */
const ASK_AGAIN_MS = 3000

/** Finds the addresses of films, those of the next ones ahead. `onAnswer`: what was asked for can be taken now. */
export function createFilmSource(road: () => Road | null, onAnswer: () => void) {
  // `reset` puts a new object here, so the answer to an older question lands in maps that `take`
  // no longer reads.
  let visit = { asked: new Set<string>(), found: new Map<string, StageSource | null>() }
  let wantedKey: string | null = null
  let lookedAheadAtMs = -Infinity
  let warmUp: { key: string; controller: AbortController } | null = null

  async function ask(film: ProgramMediaIdentity): Promise<void> {
    const { asked, found } = visit
    const key = playbackKeyOf(film)
    if (asked.has(key) || found.has(key)) return
    asked.add(key)
    const source = (await road()?.resolvePlaybackDescriptor(film)) ?? null
    asked.delete(key)
    // Judged after the wait: a film asked for ahead may have become the wanted one meanwhile, and
    // then even a null is kept and told.
    const isWanted = key === wantedKey && found === visit.found
    // What wasn't there ahead of its time may be there when it is wanted.
    if (source || isWanted) found.set(key, source)
    if (isWanted) onAnswer()
  }

  /** Each address is given once, since it doesn't last. Undefined: take it after `onAnswer`. */
  function take({ film, key, source }: PlaybackPlan, isFromStart: boolean): StageSource | null | undefined {
    if (source === 'stitched') {
      const sourceUrl = road()?.resolveStitchedManifestUrl(film.premiereId, isFromStart)
      return sourceUrl ? { kind: 'video', sourceUrl, isGrowing: true } : null
    }
    wantedKey = key
    const answer = visit.found.get(key)
    // Does nothing while an earlier question for this film is open; the answer to that one then
    // calls `onAnswer`.
    if (answer === undefined) void ask(film)
    else visit.found.delete(key)
    return answer
  }

  function lookAhead(state: LiveSessionState, serverNowMs: number): void {
    if (!state.connected) return
    if (isStitchedProgram(state.program)) return warmStreamUp(state, serverNowMs)
    const next = nextFilm(state, serverNowMs)
    if (!next || monotonicNowMs() - lookedAheadAtMs < ASK_AGAIN_MS) return
    lookedAheadAtMs = monotonicNowMs()
    void ask(next)
  }

  /** The server makes the stream when it is first asked for: better while everybody listens to the opening speech. */
  function warmStreamUp(state: LiveSessionState, serverNowMs: number): void {
    const { program, premiereId, stagePresentation, effectiveStartAt } = state
    const key = playbackKeyOf(filmOfStream(state))
    const [opening] = program
    if (!stagePresentation || opening?.type !== 'opening_ceremony' || !effectiveStartAt || warmUp?.key === key) return
    // The time until the opening ends. If it lasts 120 s and starts at 20:00:00, the stream is
    // asked for between 20:01:30 and 20:02:00.
    const leftMs = Date.parse(effectiveStartAt) + opening.durationSeconds * 1000 - serverNowMs
    if (leftMs <= 0 || leftMs > AHEAD_OF_START_MS) return
    warmUp?.controller.abort()
    const own = { key, controller: new AbortController() }
    warmUp = own
    road()
      ?.prepareStitchedManifest(premiereId, own.controller.signal)
      .catch(() => {
        // Lets a later look try again, but leaves a warm-up alone that has replaced this one.
        if (warmUp === own) warmUp = null
      })
  }

  return {
    take,
    lookAhead,
    reset(): void {
      visit = { asked: new Set(), found: new Map() }
      lookedAheadAtMs = -Infinity
      warmUp?.controller.abort()
      warmUp = null
    },
  }
}

function nextFilm(state: LiveSessionState, serverNowMs: number): ProgramMediaIdentity | null {
  const { serverState, currentItem, effectiveStartAt, program, premiereId } = state
  const isSoon = (at: string, limitMs: number) => {
    const leftMs = Date.parse(at) - serverNowMs
    // A moment that has passed isn't soon, and neither is an unreadable date, whose NaN fails both
    // comparisons.
    return leftMs >= 0 && leftMs <= limitMs
  }
  const firstOf = (items: readonly ProgramItem[]) =>
    items.map((item) => filmOfItem(premiereId, item)).find((film) => film !== null) ?? null
  if (serverState === 'scheduled' && effectiveStartAt && isSoon(effectiveStartAt, AHEAD_OF_START_MS)) {
    return firstOf(program)
  }
  if (serverState !== 'live' || !currentItem || !isSoon(currentItem.itemEndAt, AHEAD_OF_ITEM_MS)) return null
  // Items without a film are skipped, so this may be a film further on than the very next item.
  return firstOf(program.filter(({ sequence }) => sequence > currentItem.sequence))
}
