import type { ContentCardState, PublicContentCard } from '../content/public-content-card'
import type { DramaDetailCacheRecord } from './drama-detail-cache'

/** A drama as its page shows it. Counts that nobody knows are null. */
export interface DramaDetailView {
  card: PublicContentCard | null
  /** The card's own; "empty" before anything is known, "unavailable" when the drama can't be had. */
  availability: string
  episodeIds: readonly string[]
  episodeCount: number | null
  canPlay: boolean
  likeCount: number | null
  playCount: number | null
  shareCount: number | null
  favoriteCount: number | null
  workCommentCount: number | null
  publishedYear: number | null
  /** The story that the drama was made from; null until the server has spoken of it. */
  originalStory: ContentCardState | null
}

export type DetailPhase = 'ready' | 'loading' | 'empty' | 'error'

export const NO_DRAMA: DramaDetailView = {
  card: null,
  availability: 'empty',
  episodeIds: [],
  episodeCount: null,
  canPlay: false,
  likeCount: null,
  playCount: null,
  shareCount: null,
  favoriteCount: null,
  workCommentCount: null,
  publishedYear: null,
  originalStory: null,
}

export function describeDramaDetail(record: DramaDetailCacheRecord): DramaDetailView {
  const { card, capability, publishedAt, commentCount, originalStory = { state: 'error' } } = record
  const { likeCount, playCount, shareCount, favoriteCount } = record
  const { state, componentIds: episodeIds, episodeCount } = capability
  const { availability } = card
  return {
    card,
    availability,
    episodeIds,
    episodeCount,
    originalStory,
    likeCount,
    playCount,
    shareCount,
    favoriteCount,
    workCommentCount: commentCount,
    canPlay: availability === 'available' && state === 'ready' && episodeIds.length > 0,
    publishedYear: publishedAt ? new Date(publishedAt).getFullYear() : null,
  }
}

const GONE = ['unavailable', 'private', 'deleted']

export function detailPhaseOf(
  { card, availability }: DramaDetailView,
  isLoading: boolean,
  message: string,
): DetailPhase {
  if (card && availability === 'available') return 'ready'
  if (isLoading) return 'loading'
  return message && !GONE.includes(availability) ? 'error' : 'empty'
}
