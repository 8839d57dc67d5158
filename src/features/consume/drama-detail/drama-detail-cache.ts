/*
 * Keeps the public part of a drama's detail in the page cache between visits. Writing and reading
 * both apply the same test of who may see the card, and reading also decodes the stored data
 * afresh. Storage is therefore treated as unknown input: whatever doesn't fit the schema counts as
 * nothing kept.
 */
import * as v from 'valibot'
import { instant, lenientOrNull, wholeNumber } from '@/lib/decode'
import { getPageCache, PAGE_CACHE_TTL_MS } from '@/platform/page-cache'
import { decodeContentCardState, decodePublicContentCard, type PublicContentCard } from '../content/public-content-card'
import type { ReleaseConsumption } from '../content/release-consumption'
import {
  DRAMA_DETAIL_CACHE_DOMAIN,
  DRAMA_DETAIL_CACHE_VERSION,
  dramaDetailCacheKey,
  dropDramaDetailCache,
} from '../detail/detail-prefetch'

/** What anybody may see of a drama. The viewer's own marks are never kept. */
export type DramaDetailCacheRecord = Omit<ReleaseConsumption, 'novelDetail' | 'viewerLiked' | 'viewerFavorited'>

/**
 * A bad count becomes null instead of failing the whole record; a stored share count of -1 reads
 * as null.
 */
const countOrNull = lenientOrNull(wholeNumber)
const numberOrNull = lenientOrNull(v.number())

/**
 * The card, the kind, the state and the episode ids are strict, since the page can't do without
 * them: one id that isn't a string rejects the record.
 */
const recordSchema = v.object({
  card: v.pipe(v.unknown(), v.transform(decodePublicContentCard)),
  capability: v.object({
    kind: v.literal('drama'),
    state: v.picklist(['ready', 'unavailable', 'invalid']),
    reasonCode: lenientOrNull(v.string()),
    componentIds: v.array(v.string()),
    episodeCount: wholeNumber,
  }),
  likeCount: numberOrNull,
  commentCount: numberOrNull,
  playCount: countOrNull,
  shareCount: countOrNull,
  favoriteCount: countOrNull,
  publishedAt: lenientOrNull(instant),
  originalStory: v.pipe(v.unknown(), v.transform(decodeContentCardState)),
})

/**
 * The release id is compared too, so a record filed under the wrong key isn't shown as this drama.
 */
const isForEverybody = (card: PublicContentCard, releaseId: string): boolean =>
  card.releaseId === releaseId &&
  card.contentKind === 'drama' &&
  card.accessPolicy === 'public' &&
  card.availability === 'available'

export async function readKeptDramaDetail(releaseId: string): Promise<DramaDetailCacheRecord | null> {
  const key = dramaDetailCacheKey(releaseId)
  const entry = await getPageCache().read(DRAMA_DETAIL_CACHE_DOMAIN, key, DRAMA_DETAIL_CACHE_VERSION)
  try {
    // With nothing kept the data is undefined, which fails the schema and ends as null like a
    // broken record.
    const record = v.parse(recordSchema, entry?.data)
    return isForEverybody(record.card, releaseId) ? record : null
  } catch {
    return null
  }
}

/** Keeps the answer for the next visit, or forgets an older one when this one isn't for everybody. */
export async function keepDramaDetail(releaseId: string, detail: ReleaseConsumption): Promise<void> {
  // Dropping matters when a drama stops being public: the copy from an earlier visit would
  // otherwise still be shown.
  if (!isForEverybody(detail.card, releaseId)) return dropDramaDetailCache(releaseId)
  const { card, capability, publishedAt, originalStory = { state: 'error' } } = detail
  const { likeCount, commentCount, playCount, shareCount, favoriteCount } = detail
  const counts = { likeCount, commentCount, playCount, shareCount, favoriteCount }
  // Fields are picked by name, so the viewer's own marks in the answer don't reach storage.
  const record: DramaDetailCacheRecord = { card, capability, publishedAt, originalStory, ...counts }
  const key = dramaDetailCacheKey(releaseId)
  await getPageCache().write(DRAMA_DETAIL_CACHE_DOMAIN, key, DRAMA_DETAIL_CACHE_VERSION, record, PAGE_CACHE_TTL_MS)
}
