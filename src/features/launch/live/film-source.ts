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

/** Finds the addresses of films, those of the next ones ahead. `onAnswer`: what was asked for can be taken now. */
export function createFilmSource(road: () => Road | null, onAnswer: () => void) {
  /** Undefined while it is asked for, null when there is none. */
  let answers = new Map<string, StageSource | null | undefined>()
  let warmUp: { key: string; controller: AbortController } | null = null

  async function ask(film: ProgramMediaIdentity): Promise<void> {
    const own = answers
    const key = playbackKeyOf(film)
    if (own.has(key)) return
    own.set(key, undefined)
    const source = (await road()?.resolvePlaybackDescriptor(film)) ?? null
    own.set(key, source)
    if (own === answers) onAnswer()
  }

  /** Each address is given once, since it doesn't last. Undefined: ask again after `onAnswer`. */
  function take({ film, key, source }: PlaybackPlan, isFromStart: boolean): StageSource | null | undefined {
    if (source === 'stitched') {
      const sourceUrl = road()?.resolveStitchedManifestUrl(film.premiereId, isFromStart)
      return sourceUrl ? { kind: 'video', sourceUrl, isGrowing: true } : null
    }
    const answer = answers.get(key)
    if (answer === undefined) void ask(film)
    else answers.delete(key)
    return answer
  }

  function lookAhead(state: LiveSessionState, serverNowMs: number): void {
    if (!state.connected || Number.isNaN(serverNowMs)) return
    if (isStitchedProgram(state.program)) return warmStreamUp(state, serverNowMs)
    const next = nextFilm(state, serverNowMs)
    if (!next) return
    // What isn't there yet may be a moment later.
    if (answers.get(playbackKeyOf(next)) === null) answers.delete(playbackKeyOf(next))
    void ask(next)
  }

  /** The server makes the stream when it is first asked for: better while everybody listens to the opening speech. */
  function warmStreamUp(state: LiveSessionState, serverNowMs: number): void {
    const { program, premiereId, stagePresentation, effectiveStartAt } = state
    const key = playbackKeyOf(filmOfStream(state))
    const [opening] = program
    if (!stagePresentation || opening?.type !== 'opening_ceremony' || !effectiveStartAt || warmUp?.key === key) return
    const leftMs = Date.parse(effectiveStartAt) + opening.durationSeconds * 1000 - serverNowMs
    if (leftMs <= 0 || leftMs > AHEAD_OF_START_MS) return
    warmUp?.controller.abort()
    const own = { key, controller: new AbortController() }
    warmUp = own
    road()
      ?.prepareStitchedManifest(premiereId, own.controller.signal)
      .catch(() => {
        if (warmUp === own) warmUp = null
      })
  }

  return {
    take,
    lookAhead,
    reset(): void {
      answers = new Map()
      warmUp?.controller.abort()
      warmUp = null
    },
  }
}

function nextFilm(state: LiveSessionState, serverNowMs: number): ProgramMediaIdentity | null {
  const { serverState, currentItem, effectiveStartAt, program, premiereId } = state
  const isSoon = (at: string, limitMs: number) => {
    const leftMs = Date.parse(at) - serverNowMs
    return leftMs >= 0 && leftMs <= limitMs
  }
  const firstOf = (items: readonly ProgramItem[]) =>
    items.map((item) => filmOfItem(premiereId, item)).find((film) => film !== null) ?? null
  if (serverState === 'scheduled' && effectiveStartAt && isSoon(effectiveStartAt, AHEAD_OF_START_MS)) {
    return firstOf(program)
  }
  if (serverState !== 'live' || !currentItem || !isSoon(currentItem.itemEndAt, AHEAD_OF_ITEM_MS)) return null
  return firstOf(program.filter(({ sequence }) => sequence > currentItem.sequence))
}
