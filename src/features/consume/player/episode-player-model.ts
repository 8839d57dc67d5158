/*
 * Builds the frozen model behind the episode player's screen from a request in which most facts
 * may be missing. The episode's number and the total come from the id list unless they are given.
 * The eligibility is worked out on the way and supplies the message when the request has none.
 */
import {
  createPlaybackEligibility,
  eligibilityMessage,
  type PlaybackEligibility,
  type ResourceAvailability,
} from '../playback/playback-eligibility'

export interface EpisodePlayerRequest {
  releaseId: string
  host: string
  resourceAvailability: ResourceAvailability
  episodeId?: string
  episodeIds?: readonly string[]
  title?: string
  /** Counted from 1. */
  episode?: number
  episodeTotal?: number
  synopsis?: string
  cleanMode?: boolean
  likeCount?: number | null
  /**
   * Takes the place of the message that would follow from the eligibility.
   */
  message?: string
}

/** What the episode player's screen shows around the video. */
export interface EpisodePlayerModel {
  readonly releaseId: string
  readonly episodeId: string
  readonly episodeIds: readonly string[]
  readonly title: string
  readonly episode: number
  readonly episodeTotal: number
  readonly synopsis: string
  readonly cleanMode: boolean
  readonly likeCount: number | null
  readonly eligibility: PlaybackEligibility
  readonly message: string | null
}

export function buildEpisodePlayerModel(request: EpisodePlayerRequest): EpisodePlayerModel {
  const { releaseId, host, resourceAvailability, title = '', synopsis = '', cleanMode = false } = request
  // Copied before it is frozen, so the caller's own array stays changeable and later changes to it
  // don't reach the model.
  const episodeIds = Object.freeze([...(request.episodeIds ?? [])])
  const episodeId = request.episodeId?.trim() ?? ''
  // No network is passed, so it counts as online, and the model's own message never speaks of a
  // weak or lost connection.
  const eligibility = createPlaybackEligibility({ host, resourceAvailability })
  return Object.freeze({
    releaseId,
    episodeId,
    episodeIds,
    title,
    episode: request.episode ?? Math.max(1, episodeIds.indexOf(episodeId) + 1),
    episodeTotal: request.episodeTotal ?? episodeIds.length,
    synopsis,
    cleanMode,
    likeCount: request.likeCount ?? null,
    eligibility,
    message: request.message ?? eligibilityMessage(eligibility),
  })
}
