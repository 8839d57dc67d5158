/*
 * Turns a playback descriptor into a frozen order to preload an episode. The source is chosen as
 * if the device were online, and without a source or an episode id there is no task.
 */
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { selectEpisodeSource, type ConnectionClass } from './episode-source'

/** What the preparation of an episode needs that will probably be watched next. */
export interface EpisodePrepareTask {
  readonly feedItemId: string
  readonly mediaId: string
  readonly generation: number
  readonly sourceUrl: string
  readonly firstFramePath?: string
  readonly frameExpiresAtMs: number
  /**
   * The earlier of the caller's limit and the descriptor's own expiry. With a descriptor that ends
   * at T, a limit of T + 5000 gives T, while T - 5000 stays as it is.
   */
  readonly expiresAtMs: number
  /** Seconds to load ahead. */
  readonly preloadTime: number
  readonly prepareTimeoutMs: number
}

const PRELOAD_SECONDS = 2
const PREPARE_TIMEOUT_MS = 5000

export function buildEpisodePrepareTask(
  descriptor: PlaybackDescriptor,
  validUntilMs: number,
  connection: ConnectionClass,
): EpisodePrepareTask | undefined {
  const { episodeId, mediaId, generation, firstFramePath, expiresAt } = descriptor
  const source = selectEpisodeSource(descriptor, { network: 'online', connection })
  if (!source || !episodeId) return undefined
  const frameExpiresAtMs = Date.parse(expiresAt)
  return Object.freeze({
    feedItemId: episodeId,
    mediaId,
    generation,
    sourceUrl: source.url,
    ...(firstFramePath && { firstFramePath }),
    frameExpiresAtMs,
    expiresAtMs: Math.min(validUntilMs, frameExpiresAtMs),
    preloadTime: PRELOAD_SECONDS,
    prepareTimeoutMs: PREPARE_TIMEOUT_MS,
  })
}
