/*
 * Works out how far a video has come purely from the time since its start. Nothing here stores
 * progress or changes the production, so the same production and time give the same answer. Stage,
 * filming progress and delivery read the same thresholds in ROAD and the same capped seconds,
 * which keeps them in step with each other.
 */
import type { PromoStage } from '@/features/promo/creations/production-row'
import type { PromoGenerationProgress } from '@/features/promo/workbench/records/generation-progress'
import type { Production } from './promo-world'

const CLIPS = 4
/** In seconds after the start. */
const ROAD = { clips: 3, clip: 7, poster: 20, packing: 35, editing: 42, delivering: 52, delivered: 58 }
/**
 * A halted video stands still at this second. That leaves floor((18 - 3) / 7) = 2 clips finished
 * and the poster, due at 20, unfinished.
 */
const HALTED = 18

const secondsOf = ({ video, halt }: Production, atMs: number): number => {
  // Without a video the result is -1, which lies before the first threshold, and the cap for halts
  // leaves it so.
  const seconds = video ? (atMs - video.startedAtMs) / 1000 : -1
  return halt ? Math.min(HALTED, seconds) : seconds
}

/**
 * Without a video this is Infinity, a time that no clock reaches. A video started at 10,000 ms is
 * delivered at 68,000 ms.
 */
export const deliveredAtMs = ({ video }: Production): number => (video?.startedAtMs ?? Infinity) + ROAD.delivered * 1000

/** How far a video has come, from its start to the finished film. */
export function stageOf(production: Production, atMs: number): PromoStage {
  const { halt, isAbandoned, handoffs, video } = production
  const seconds = secondsOf(production, atMs)
  // The order decides: being abandoned outranks a halt, and these two halts outrank the elapsed
  // time. Other halts fall through, so a video with one of them stays at 'generating' from second
  // 18 on.
  if (isAbandoned) return 'stopped'
  if (halt === 'failed') return 'failed'
  if (halt === 'budget') return 'blocked'
  if (!video) return handoffs.length > 0 ? 'assets_ready' : 'unknown'
  if (seconds < ROAD.clips) return 'starting'
  if (seconds < ROAD.packing) return 'generating'
  if (seconds < ROAD.editing) return 'preparing_package'
  if (seconds < ROAD.delivering) return 'editing'
  return seconds < ROAD.delivered ? 'delivering' : 'delivered'
}

/** Clips and poster are made side by side, and then cut into a film. */
export function describeFilming(production: Production, atMs: number): PromoGenerationProgress | undefined {
  const { video, halt } = production
  const seconds = secondsOf(production, atMs)
  if (!video || seconds < ROAD.clips) return undefined
  // At second 17 this is floor(14 / 7) = 2 clips, at second 31 it is 4. From second 38 on the
  // division gives 5 or more, hence the cap.
  const clips = Math.min(CLIPS, Math.floor((seconds - ROAD.clips) / ROAD.clip))
  const hasPoster = seconds >= ROAD.poster
  const common = {
    handoff: video.handoff,
    videos: { total: CLIPS, completed: clips },
    posters: { total: 1 as const, completed: hasPoster ? 1 : 0 },
    poster_state: hasPoster ? ('completed' as const) : ('running' as const),
    editorial_stage: undefined,
    editorial_state: undefined,
    editorial_issue: undefined,
  }
  // This must come after the common part, whose poster_state it overrides. A halt within the first
  // three seconds is not reported here, as the method has returned by then.
  if (halt) {
    const reason = halt === 'budget' ? 'budget' : 'unavailable'
    return { ...common, state: 'blocked', reason, poster_state: 'blocked' }
  }
  // Filming counts as completed from second 52, while the stage still reads 'delivering' until
  // second 58.
  if (seconds >= ROAD.delivering) return { ...common, state: 'completed', reason: null }
  const running = { ...common, state: 'running', reason: null } as const
  if (seconds < ROAD.packing) return running
  return seconds < ROAD.editing
    ? { ...running, editorial_stage: 'preparing_package', editorial_state: 'queued' }
    : { ...running, editorial_stage: 'editing', editorial_state: 'running' }
}

export const filmIdOf = ({ id }: Production): string => `film-${id}`

export function describeDelivery(production: Production, atMs: number) {
  // Before second 52 there is no delivery to describe. Until second 58 the film has an id but no
  // media; after that the media id is the one that filmsOf gives the film as finalCutMediaId.
  const stage = stageOf(production, atMs)
  const asset_id = filmIdOf(production)
  if (stage === 'delivering') return { state: 'awaiting-content', asset_id, media_id: null } as const
  return stage === 'delivered' ? ({ state: 'stored', asset_id, media_id: `${asset_id}-cut` } as const) : undefined
}
