/*
 * Decodes the server's lists of works, releases and promo videos, and the detail of a single
 * drama, into checked values or a message. The three lists share one strict decoder that differs
 * by item decoder, key and messages. Works and releases arrive separately; the merge then joins
 * them by assetId to tell what is online. The drama detail builds on the ordinary item decoder and
 * lays its own fields over the result, with the publication having the last word on status.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, trimmedOrEmpty, wholeNumber } from '@/lib/decode'
import { normalizeCoverSource, type CoverSource } from '@/lib/cover-credit'
import { isObjectRecord } from '@/lib/object-record'
import { isFilled, trimmedOr } from '@/lib/text-values'
import { PROMO_VOD_STATES, readPromoReviewStatus } from './promo-states'
import { isoDateOrNull, safeCountOrNull, unwrapData } from './record-readers'
import {
  decodeWorkItem,
  mapPublicationStatus,
  projectDramaPublication,
  type DecodedWork,
  type WorkItem,
  type WorkKind,
} from './work-item'

/** One bad or repeated item fails the whole list, so that no work seems to have vanished. */
function decodeList<Item>(
  reply: unknown,
  decodeItem: (value: unknown) => DecodedWork<Item>,
  keyOf: (item: Item) => string,
  messages: { list: string; duplicate: string },
): DecodedWork<Item[]> {
  const items = unwrapData(reply)?.items
  if (!Array.isArray(items)) return { ok: false, message: messages.list }
  const found = new Map<string, Item>()
  for (const item of items) {
    const decoded = decodeItem(item)
    if (!decoded.ok) return decoded
    // The key is taken from the decoded item, so ids that differ only in what decoding strips
    // count as the same.
    const key = keyOf(decoded.data)
    if (found.has(key)) return { ok: false, message: messages.duplicate }
    found.set(key, decoded.data)
  }
  // A Map hands its values back in the order of insertion, so the server's order is kept.
  return { ok: true, data: [...found.values()] }
}

export const decodeWorksList = (reply: unknown, kind: WorkKind): DecodedWork<WorkItem[]> =>
  decodeList(
    reply,
    (item) => decodeWorkItem(item, kind),
    ({ assetId }) => assetId,
    { list: 'works_list_invalid', duplicate: 'works_duplicate_asset' },
  )

const releaseSchema = v.object({
  releaseId: filledTrimmed,
  versionId: filledTrimmed,
  assetId: filledTrimmed,
  lifecycle: filledTrimmed,
})

export type ReleaseListEntry = v.InferOutput<typeof releaseSchema> & {
  publishedAt: string | null
  createdAt: string | null
}

function decodeRelease(value: unknown): DecodedWork<ReleaseListEntry> {
  const release = decodeOrNull(releaseSchema, value)
  // The dates are read from the raw value because the schema doesn't cover them.
  const { publishedAt: published, createdAt: created } = isObjectRecord(value) ? value : {}
  const [publishedAt, createdAt] = [isoDateOrNull(published), isoDateOrNull(created)]
  // INVALID_DATE is a symbol, which is what the typeof checks look for. A missing date is fine and
  // stays null; one that is there but unreadable fails the release, and with it the list.
  if (!release || typeof publishedAt === 'symbol' || typeof createdAt === 'symbol') {
    return { ok: false, message: 'works_release_item_invalid' }
  }
  return { ok: true, data: { ...release, publishedAt, createdAt } }
}

export const decodeReleasesList = (reply: unknown): DecodedWork<ReleaseListEntry[]> =>
  decodeList(reply, decodeRelease, ({ releaseId }) => releaseId, {
    list: 'works_releases_list_invalid',
    duplicate: 'works_duplicate_release',
  })

/**
 * createdAt stands in when there is no publishedAt. With neither, the empty text parses to NaN and
 * becomes 0, so the comparison in `isLater` still works and an undated release loses to one from
 * 2024.
 */
const timeOf = ({ publishedAt, createdAt }: ReleaseListEntry): number => Date.parse(publishedAt ?? createdAt ?? '') || 0

/** Later, and of two at the same time the one whose id sorts later. */
const isLater = (one: ReleaseListEntry, other: ReleaseListEntry): boolean =>
  timeOf(one) === timeOf(other) ? one.releaseId > other.releaseId : timeOf(one) > timeOf(other)

/** Tells of each work what of it is online. A drama that says so itself is believed. */
export function mergeReleasesIntoWorks(items: readonly WorkItem[], releases: readonly ReleaseListEntry[]): WorkItem[] {
  // One pass collects the newest published release of each work and the works with a delisted one.
  // Ties are settled by id, so the order of the releases doesn't change the outcome.
  const latest = new Map<string, ReleaseListEntry>()
  const delisted = new Set<string>()
  for (const release of releases) {
    if (release.lifecycle === 'delisted') delisted.add(release.assetId)
    const known = latest.get(release.assetId)
    if (release.lifecycle === 'published' && (!known || isLater(release, known))) latest.set(release.assetId, release)
  }
  return items.map((item) => {
    const isDrama = item.kind === 'drama'
    // A drama with its own publication ignores the releases completely, even where they disagree.
    if (isDrama && item.publication) return projectDramaPublication(item)
    const release = latest.get(item.assetId)
    // The list of releases overrules the ids that came with the item: a work without a published
    // release gets null for both. workStatus is left as it was. A drama with one delisted and one
    // published release counts as 'published', because the delisting matters only when no
    // published release is found.
    return {
      ...item,
      publishedReleaseId: release?.releaseId ?? null,
      publishedVersionId: release?.versionId ?? null,
      ...(isDrama && { publishedAt: release?.publishedAt ?? null }),
      ...(release && { visualStatus: 'published' as const }),
      ...(!release && isDrama && delisted.has(item.assetId) && { visualStatus: 'removed' as const }),
    }
  })
}

export interface DramaWorkDetail extends WorkItem {
  metadataRevision: number
  episodeIds: string[]
  description: string
  /** As the server has them: empty where there is nothing yet. */
  draftTitle: string
  draftDescription: string
  coverHint: string
  filingNumber: string | null
}

export function decodeDramaWorkDetail(reply: unknown): DecodedWork<DramaWorkDetail> {
  // A reply that is no record goes on as an empty one and fails in `decodeWorkItem`, which finds
  // neither a draftSequence nor episodeIds in it.
  const sent = unwrapData(reply) ?? {}
  const item = decodeWorkItem(sent, 'drama')
  if (!item.ok) return item
  const metadataRevision = safeCountOrNull(sent.metadataRevision)
  if (metadataRevision === null) return { ok: false, message: 'works_metadata_revision_invalid' }
  const metadata = isObjectRecord(sent.metadata) ? sent.metadata : {}
  // Here description comes before summary, while the item's own summary prefers them the other way
  // round. With both sent, the two fields show different texts.
  const draftDescription = trimmedOr(metadata.description) || trimmedOr(metadata.summary)
  // Returns a filled text exactly as it came, in place of the trimmed one from `decodeWorkItem`.
  const asSent = (value: unknown): string | null => (isFilled(value) ? value : null)
  // Later entries win. The item comes first, then the fields of the detail, then the drama's own
  // status, and last the publication, which overrides that status wherever there is one.
  return {
    ok: true,
    data: {
      ...item.data,
      metadataRevision,
      episodeIds: Array.isArray(sent.episodeIds) ? sent.episodeIds.filter(isFilled) : [],
      description: draftDescription || '暂无简介',
      draftTitle: trimmedOr(metadata.title),
      draftDescription,
      coverHint: trimmedOr(metadata.coverHint, '封面素材由创作者维护'),
      filingNumber: typeof sent.filingNumber === 'string' ? sent.filingNumber : null,
      coverUrl: asSent(sent.coverUrl),
      coverCandidateUrl: asSent(sent.coverCandidateUrl),
      coverCandidateMediaId: asSent(sent.coverCandidateMediaId),
      ...ownStatusOf(sent),
      ...(item.data.publication && mapPublicationStatus(item.data.publication)),
    },
  }
}

/**
 * Reads the status that the drama states about itself, which `decodeWorkItem` passes over for
 * dramas.
 */
function ownStatusOf({
  workStatus,
  publishedReleaseId,
  publishedVersionId,
}: Record<string, unknown>): Partial<WorkItem> {
  if (workStatus === 'delisted') return { workStatus, publishedReleaseId: null, publishedVersionId: null }
  // An empty object, unlike one with nulls, leaves the item's fields untouched when it is spread.
  // That happens for other statuses and for 'published' without both ids.
  if (workStatus !== 'published' || !isFilled(publishedReleaseId) || !isFilled(publishedVersionId)) return {}
  return { workStatus, publishedReleaseId, publishedVersionId }
}

/**
 * Blank text and values of the wrong type both end as null, so a bad optional field doesn't fail
 * the video: '  ' is trimmed to '' and then becomes null, and 42 takes the fallback.
 */
const textOrNull = v.fallback(
  v.pipe(
    v.nullable(v.pipe(v.string(), v.trim())),
    v.transform((text) => text || null),
  ),
  null,
)
/**
 * A value outside the list becomes 'unknown' instead of failing the item, so the list given must
 * contain 'unknown' itself.
 */
const stateOf = <const States extends readonly string[]>(states: States) => v.fallback(v.picklist(states), 'unknown')

/**
 * Fields that identify the video must be right, while texts, covers and states fall back. The
 * check at the end sees the cleaned values: `published` true needs the status 'published' and a
 * releaseId, and a blank releaseId has become null by then. `published` false allows any status
 * but 'published', 'unknown' included.
 */
const promoSchema = v.pipe(
  v.object({
    assetId: filledTrimmed,
    ownerUserId: filledTrimmed,
    published: v.boolean(),
    draftSequence: wholeNumber,
    title: v.fallback(filledTrimmed, '宣发视频'),
    intro: trimmedOrEmpty,
    coverMediaId: textOrNull,
    coverUrl: textOrNull,
    releaseId: textOrNull,
    finalCutMediaId: textOrNull,
    coverSource: v.pipe(v.optional(v.unknown()), v.transform<unknown, CoverSource>(normalizeCoverSource)),
    reviewStatus: v.pipe(v.unknown(), v.transform(readPromoReviewStatus)),
    vodState: stateOf([...PROMO_VOD_STATES, 'unknown']),
    finalCutState: stateOf(['confirmed', 'unconfirmed', 'unknown']),
  }),
  v.check(({ published, reviewStatus, releaseId }) =>
    published ? reviewStatus === 'published' && releaseId !== null : reviewStatus !== 'published',
  ),
)
export type PromoVideoListItem = v.InferOutput<typeof promoSchema>

export const PROMO_LIST_UNAVAILABLE = '宣发视频列表暂不可用，请重试'

/** A list with somebody else's video in it is nobody's. */
export function decodePromoVideoList(reply: unknown, ownerAccountId: string): DecodedWork<PromoVideoListItem[]> {
  const messages = { list: PROMO_LIST_UNAVAILABLE, duplicate: PROMO_LIST_UNAVAILABLE }
  // Trimmed because ownerUserId is trimmed by the schema; otherwise a stray space would make the
  // owner's videos look like somebody else's.
  const owner = ownerAccountId.trim()
  const decodeItem = (value: unknown): DecodedWork<PromoVideoListItem> => {
    const item = decodeOrNull(promoSchema, value)
    return item && owner && item.ownerUserId === owner
      ? { ok: true, data: item }
      : { ok: false, message: PROMO_LIST_UNAVAILABLE }
  }
  // Must come before the list is read: an empty list never calls `decodeItem`, and would otherwise
  // succeed without a known owner.
  if (!owner) return { ok: false, message: PROMO_LIST_UNAVAILABLE }
  return decodeList(reply, decodeItem, ({ assetId }) => assetId, messages)
}
