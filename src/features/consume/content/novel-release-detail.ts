/*
 * Turns the server's answer about a novel into a checked `NovelReleaseDetail`, or throws an error
 * that names the field and the rule it breaks. Small readers each check one value, and
 * `decodeNovelReleaseDetail` runs them from the outer record inwards. The ids are read first
 * because the card is then held against the release id. The id, count and adaptation readers are
 * exported, and the stored snapshots are decoded with them too, so a stricter rule here also
 * rejects copies that are already on the phone.
 */
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { isMissing, isWholeNumber, type RawRecord } from './field-checks'
import { decodePublicContentCard, type PublicContentCard } from './public-content-card'

/** Whether the story became a drama. As long as it didn't, viewers may wish for one. */
export type NovelAdaptation = { state: 'wishable'; dramaReleaseId: null } | { state: 'adapted'; dramaReleaseId: string }

export interface NovelReleaseDetail {
  releaseId: string
  versionId: string
  card: PublicContentCard
  favoriteCount: number | null
  viewCount: number | null
  shareCount: number | null
  creatorEdition?: 'reader' | 'family'
  chapterCount: number
  wordCount: number
  engagement: {
    wishCount: number
    /** Null while nobody is signed in. */
    viewer: { wished: boolean; favorited: boolean } | null
  }
  adaptation: NovelAdaptation
}

export class NovelReleaseDetailDecodeError extends Error {
  override readonly name = 'NovelReleaseDetailDecodeError'
}

/**
 * Only builds the error. The callers throw it themselves, which lets TypeScript narrow the value
 * after the check.
 */
const broken = (field: string, rule: string): Error => new NovelReleaseDetailDecodeError(`${field} must be ${rule}`)

function readRecord(value: unknown, field: string): RawRecord {
  if (!isObjectRecord(value)) throw broken(field, 'an object')
  return value
}

/**
 * Gives the trimmed id, so " n1 " becomes "n1". Comparisons further on rely on that.
 */
export function readId(value: unknown, field: string): string {
  if (!isFilled(value)) throw broken(field, 'a non-empty string')
  return value.trim()
}

/**
 * Zero is allowed. The second check stops integers that a number can't hold exactly: 2 ** 53 is
 * whole, yet it is refused.
 */
export function readSafeCount(value: unknown, field: string): number {
  if (!isWholeNumber(value, 0) || !Number.isSafeInteger(value)) throw broken(field, 'a non-negative safe integer')
  return value
}

/**
 * Only null and undefined count as absent. A value that is there but broken, such as -1, still
 * throws.
 */
const readSafeCountOrNull = (value: unknown, field: string): number | null =>
  isMissing(value) ? null : readSafeCount(value, field)

function readBoolean(value: unknown, field: string): boolean {
  if (typeof value !== 'boolean') throw broken(field, 'a boolean')
  return value
}

export function decodeNovelReleaseDetail(value: unknown): NovelReleaseDetail {
  const raw = readRecord(value, 'release detail')
  const releaseId = readId(raw.releaseId, 'releaseId')
  const versionId = readId(raw.versionId, 'versionId')
  const card = readNovelCard(raw.publicContentCard, releaseId)
  const detail = readRecord(raw.novelDetail, 'novelDetail')
  const engagement = readRecord(detail.engagement, 'novelDetail.engagement')
  // Any value other than the two known ones is dropped without an error, so a new edition doesn't
  // make the story unreadable.
  const { creatorEdition } = detail
  // Object literals read their fields in order, so the first broken rule is the one that is told.
  return {
    releaseId,
    versionId,
    card,
    favoriteCount: readSafeCountOrNull(raw.favoriteCount, 'favoriteCount'),
    viewCount: readSafeCountOrNull(detail.viewCount, 'novelDetail.viewCount'),
    shareCount: readSafeCountOrNull(detail.shareCount, 'novelDetail.shareCount'),
    ...((creatorEdition === 'reader' || creatorEdition === 'family') && { creatorEdition }),
    chapterCount: readSafeCount(detail.chapterCount, 'novelDetail.chapterCount'),
    wordCount: readSafeCount(detail.wordCount, 'novelDetail.wordCount'),
    engagement: {
      wishCount: readSafeCount(engagement.wishCount, 'novelDetail.engagement.wishCount'),
      viewer: readViewer(engagement.viewer),
    },
    adaptation: decodeNovelAdaptation(detail.adaptation),
  }
}

/**
 * The card must belong to the same release, be a novel and be published, and the first rule that
 * fails is the one told. `releaseId` is already trimmed here, while the card's id is compared just
 * as its decoder gave it.
 */
function readNovelCard(value: unknown, releaseId: string): PublicContentCard {
  const card = decodePublicContentCard(value)
  const fail = (rule: string): Error => new NovelReleaseDetailDecodeError(`publicContentCard.${rule}`)
  if (card.releaseId !== releaseId) throw fail('releaseId must match releaseId')
  if (card.contentKind !== 'novel') throw fail('contentKind must be novel')
  if (card.lifecycle !== 'published') throw fail('lifecycle must be published')
  return card
}

/**
 * Null is a valid answer, but undefined isn't: it goes on to `readRecord` and throws. A reply that
 * forgot the viewer is thus not taken for a signed-out one.
 */
function readViewer(value: unknown): NovelReleaseDetail['engagement']['viewer'] {
  if (value === null) return null
  const place = 'novelDetail.engagement.viewer'
  const viewer = readRecord(value, place)
  return {
    wished: readBoolean(viewer.wished, `${place}.wished`),
    favorited: readBoolean(viewer.favorited, `${place}.favorited`),
  }
}

/**
 * The state and the drama's id must fit together. A wishable story needs an explicit null, so `{
 * state: 'wishable' }` alone throws, and an adapted one needs an id that isn't blank. The messages
 * name the full path even when a stored summary is being decoded.
 */
export function decodeNovelAdaptation(value: unknown): NovelAdaptation {
  const place = 'novelDetail.adaptation'
  const { state, dramaReleaseId } = readRecord(value, place)
  if (state === 'wishable' && dramaReleaseId === null) return { state, dramaReleaseId }
  if (state === 'adapted') return { state, dramaReleaseId: readId(dramaReleaseId, `${place}.dramaReleaseId`) }
  throw broken(place, 'wishable/null or adapted/dramaReleaseId')
}
