/*
 * Decodes a public profile with its works and the viewer's relation to the owner. It is strict
 * about a few things and lenient about the rest: a wrong public id, a list of works that isn't an
 * array, or a work without a card throws and fails the whole page, while missing texts become
 * empty, counts become 0 and an incomplete relation becomes null. The works are decoded before the
 * result is built, since their number can stand in for the release count.
 */
import { formatPremiereTime } from '@/lib/date-time'
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { isMissing, type RawRecord } from './field-checks'
import { decodePublicContentCard, type PublicContentCard } from './public-content-card'
import { nonNegativeSafeIntOrNull } from './public-counts'
import { isPublicUserId } from './public-user-id'

/** What the viewer is to the profile's owner. */
export interface ViewerRelationship {
  self: boolean
  following: boolean
  friend: boolean
  outgoingPending: boolean
  outgoingPendingRequestId?: string
  mutualFriendCount?: number
}

export interface ProfileWork extends PublicContentCard {
  publishedAt: string | null
}

export interface PublicProfilePage {
  userId: string
  publicUserId: string
  displayName: string
  bio: string
  avatarUrl: string | null
  coverUrl: string | null
  region: string
  tags: string[]
  viewerRelationship: ViewerRelationship | null
  followingCount: number
  followerCount: number
  likeCount: number
  favoriteCount: number
  releaseCount: number
  cards: ProfileWork[]
}

/**
 * Numbers are taken as text too, so an id sent as 123456789 becomes "123456789". Anything else,
 * null included, gives the empty string.
 */
const textOf = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')
const countOf = (value: unknown): number => nonNegativeSafeIntOrNull(value) ?? 0

export function decodeProfilePage(value: unknown, requestedUserId: string): PublicProfilePage {
  if (!isObjectRecord(value)) throw new Error('profile must be an object')
  const { stats } = value
  const publicUserId = textOf(value.publicUserId)
  if (!isPublicUserId(publicUserId)) throw new Error('profile publicUserId must be a nine-digit Tavlo号')
  // Without usable stats, every count read from this empty record is 0, except the release count.
  // That one falls back to the number of cards: three works and no `releaseCount` give 3.
  const counts = isObjectRecord(stats) ? stats : {}
  const cards = decodeWorks(value.releases)
  return {
    userId: textOf(value.userId) || requestedUserId,
    publicUserId,
    displayName: textOf(value.displayName),
    bio: textOf(value.bio),
    avatarUrl: httpUrlOrNull(value.avatarUrl),
    coverUrl: httpUrlOrNull(value.coverUrl),
    region: textOf(value.region),
    tags: Array.isArray(value.tags) ? value.tags.filter(isFilled).map((tag) => tag.trim()) : [],
    viewerRelationship: decodeRelationship(value.viewerRelationship),
    followingCount: countOf(counts.followingCount),
    followerCount: countOf(counts.followerCount),
    likeCount: countOf(counts.likeCount),
    favoriteCount: countOf(counts.favoriteCount),
    releaseCount: isMissing(counts.releaseCount) ? cards.length : countOf(counts.releaseCount),
    cards,
  }
}

/**
 * A missing list means no works. Otherwise every entry has to decode, as one bad entry throws and
 * takes the page with it; the index in the message tells which one lacks its card.
 */
function decodeWorks(value: unknown): ProfileWork[] {
  if (isMissing(value)) return []
  if (!Array.isArray(value)) throw new Error('profile releases must be an array')
  return value.map((release: unknown, index) => {
    const raw: RawRecord = isObjectRecord(release) ? release : {}
    if (!raw.publicContentCard) throw new Error(`profile release[${index}] missing publicContentCard`)
    // The formatter serves only as a test here: what is kept is the time as it was sent, not the
    // formatted text. A time it can't format becomes null.
    const publishedAt = formatPremiereTime(raw.publishedAt) ? textOf(raw.publishedAt) : null
    return { ...decodePublicContentCard(raw.publicContentCard), publishedAt }
  })
}

/**
 * All four flags must be real booleans. If one is missing the whole relation is null, so that an
 * unknown flag isn't read as "not following".
 */
function decodeRelationship(value: unknown): ViewerRelationship | null {
  if (!isObjectRecord(value)) return null
  const { self, following, friend, outgoingPending, outgoingPendingRequestId: requestId, mutualFriendCount } = value
  if (typeof self !== 'boolean' || typeof following !== 'boolean') return null
  if (typeof friend !== 'boolean' || typeof outgoingPending !== 'boolean') return null
  const mutualFriends = nonNegativeSafeIntOrNull(mutualFriendCount)
  // The request id is kept only while a request is pending, and trimmed. An id that arrives with
  // `outgoingPending: false` is dropped.
  return {
    self,
    following,
    friend,
    outgoingPending,
    ...(outgoingPending && isFilled(requestId) && { outgoingPendingRequestId: requestId.trim() }),
    ...(mutualFriends !== null && { mutualFriendCount: mutualFriends }),
  }
}
