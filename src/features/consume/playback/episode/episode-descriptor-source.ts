/*
 * Asks for the access and the descriptor of an episode, and keeps at most one such pair ahead of
 * time. prepare fills that slot; take empties it and hands the answers over only if release,
 * episode, session and time still match, which is checked again once they have arrived. Departures
 * share the session key and make a just-left episode be asked for with its old expiry. Thrown
 * errors become network failures, so callers get answers instead of rejections.
 */
import { isWorthRetrying } from '@/api/api-client-error'
import { getConsumerSession } from '@/api/consumer-auth'
import { serverNowMs } from '@/platform/clock'
import { contentFailure, type ContentFailure, type ContentResult } from '../../content/content-failure'
import { fetchEpisodeAccess } from '../../content/episode-access'
import { fetchPlaybackDescriptor } from '../../content/fetch-playback-descriptor'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { ReleaseConsumption } from '../../content/release-consumption'
import { createEpisodeDepartures } from './episode-departures'

export type EpisodeAccessResult = ContentResult<ReleaseConsumption>
export type EpisodeDescriptorResult = ContentResult<PlaybackDescriptor>

/** An episode whose answers are on their way before anybody opens it. */
export interface PreparedEpisode {
  readonly releaseId: string
  readonly episodeId: string
  readonly sessionKey: string
  readonly validUntilMs: number
  readonly access: Promise<EpisodeAccessResult>
  readonly descriptor: Promise<EpisodeDescriptorResult>
}

export type EpisodeHandover = Pick<PreparedEpisode, 'validUntilMs' | 'access' | 'descriptor'>

/** An answer that somebody has already, as long as it holds. */
export interface AccessLease {
  readonly result: EpisodeAccessResult
  isCurrent(): boolean
}

export interface EpisodeDescriptorDependencies {
  /** Another text for every access token. */
  sessionKey: () => string
  fetchAccess: (releaseId: string) => Promise<EpisodeAccessResult>
  fetchDescriptor: (releaseId: string, episodeId: string, previousExpiry?: string) => Promise<EpisodeDescriptorResult>
}

const PREPARED_MS = 15_000
/**
 * An address must outlive this margin: one that ends in 1.5 seconds is fetched again, one that
 * ends in 3 can be handed over.
 */
const EXPIRY_MARGIN_MS = 2000

/** Fetches what an episode needs to play, ahead of time where somebody expects it to be opened. */
export function createEpisodeDescriptorSource(dependencies: EpisodeDescriptorDependencies) {
  const { sessionKey } = dependencies
  const departures = createEpisodeDepartures(sessionKey)
  let prepared: PreparedEpisode | undefined

  const fetchAccess = (releaseId: string): Promise<EpisodeAccessResult> =>
    guarded(() => dependencies.fetchAccess(releaseId))

  /** An episode that was just left is asked for again with its old expiry. */
  function fetchDescriptor(releaseId: string, episodeId: string): Promise<EpisodeDescriptorResult> {
    const previousExpiry = departures.find(releaseId, episodeId)?.expiresAt
    return guarded(() => dependencies.fetchDescriptor(releaseId, episodeId, previousExpiry))
  }

  const isCurrent = (episode: PreparedEpisode): boolean =>
    episode.sessionKey === sessionKey() && serverNowMs() < episode.validUntilMs
  const isFor = (episode: PreparedEpisode | undefined, releaseId: string, episodeId: string): boolean =>
    episode?.releaseId === releaseId && episode.episodeId === episodeId

  function prepare(releaseId: string, episodeId: string, lease?: AccessLease): PreparedEpisode {
    // A second call within the lifetime shares the running requests and ignores its lease. Any
    // other call replaces the slot without cancelling what still runs.
    if (prepared && isFor(prepared, releaseId, episodeId) && isCurrent(prepared)) return prepared
    prepared = {
      releaseId,
      episodeId,
      sessionKey: sessionKey(),
      validUntilMs: departures.find(releaseId, episodeId)?.untilMs ?? serverNowMs() + PREPARED_MS,
      access: lease?.isCurrent() ? Promise.resolve(lease.result) : fetchAccess(releaseId),
      descriptor: fetchDescriptor(releaseId, episodeId),
    }
    return prepared
  }

  /** The prepared episode is forgotten, also when it was another one. */
  function take(releaseId: string, episodeId: string): EpisodeHandover | undefined {
    const taken = prepared
    // The slot is emptied before the checks, so a mismatch drops it too and no answers are handed
    // over twice.
    prepared = undefined
    if (!taken || !isFor(taken, releaseId, episodeId) || !isCurrent(taken)) return undefined
    const { validUntilMs } = taken
    // While the departure counts, the prepared answers are left aside and both are asked for
    // again; only validUntilMs is kept from the prepared episode.
    if (departures.find(releaseId, episodeId)) {
      return { validUntilMs, access: fetchAccess(releaseId), descriptor: fetchDescriptor(releaseId, episodeId) }
    }
    return { validUntilMs, access: freshAccess(taken), descriptor: freshDescriptor(taken) }
  }

  async function freshAccess(episode: PreparedEpisode): Promise<EpisodeAccessResult> {
    const result = await episode.access
    // Checked after the wait, because the session can change or the time run out while the answer
    // is on its way. The replacement is passed on unchecked, so there is at most one further
    // request.
    return result.ok && isCurrent(episode) ? result : fetchAccess(episode.releaseId)
  }

  async function freshDescriptor(episode: PreparedEpisode): Promise<EpisodeDescriptorResult> {
    const { releaseId, episodeId } = episode
    const result = await episode.descriptor
    const isUsable =
      result.ok &&
      isCurrent(episode) &&
      result.data.episodeId === episodeId &&
      Date.parse(result.data.expiresAt) > serverNowMs() + EXPIRY_MARGIN_MS
    // This goes to the dependency directly, without an old expiry.
    return isUsable ? result : guarded(() => dependencies.fetchDescriptor(releaseId, episodeId))
  }

  return {
    fetchDescriptor,
    prepare,
    take,
    discard(episode: PreparedEpisode): void {
      // Compared by identity, so a late discard can't remove an episode that was prepared since,
      // even for the same ids.
      if (prepared === episode) prepared = undefined
    },
    rememberDeparture: departures.remember,
    forgetEpisode(releaseId: string, episodeId: string): void {
      if (isFor(prepared, releaseId, episodeId)) prepared = undefined
      departures.forget(releaseId, episodeId)
    },
    clearDepartures(): void {
      // Has to come before clear, which empties what is looked up here. A prepared episode that
      // was just left can owe its validity to the departure, so it goes with it.
      if (prepared && departures.has(prepared.episodeId)) prepared = undefined
      departures.clear()
    },
  }
}

async function guarded<T>(fetch: () => Promise<ContentResult<T>>): Promise<ContentResult<T>> {
  try {
    // The await keeps a rejection inside the try; returning the bare promise would let it pass the
    // catch.
    return await fetch()
  } catch {
    return contentFailure('network', '播放信息准备失败')
  }
}

/** Whether asking again could help. */
export function isRetryablePlaybackError(failure: Pick<ContentFailure, 'status' | 'kind'>): boolean {
  // With a null or 0 status there is no HTTP answer to judge, so the kind of failure decides.
  return failure.status ? isWorthRetrying(failure) : ['network_error', 'network', 'timeout'].includes(failure.kind)
}

/** The one source of the app: what the home feed prepared, the player page takes. */
export const episodeDescriptorSource = createEpisodeDescriptorSource({
  sessionKey: () => getConsumerSession().getAccessToken() ?? '',
  fetchAccess: (releaseId) => fetchEpisodeAccess(releaseId),
  fetchDescriptor: (releaseId, episodeId, previousExpiry) =>
    fetchPlaybackDescriptor(releaseId, episodeId, { previousExpiry }),
})
