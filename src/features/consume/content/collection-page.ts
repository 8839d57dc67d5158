import { isObjectRecord } from '@/lib/object-record'
import { isFilledText, isMissing, type RawRecord } from './field-checks'
import { nonNegativeSafeIntOrNull } from './public-counts'

/** A work in the viewer's likes or favourites. One that is gone keeps its place and shows nothing. */
export interface CollectionResource {
  releaseId: string
  availability: 'available' | 'private' | 'deleted' | 'unavailable'
  contentKind: 'novel' | 'drama' | null
  title: string | null
  subtitle: string | null
  coverUrl: string | null
  coverMediaId: string | null
}

export interface CollectionItem {
  /** The like, or the favourite. */
  interactionId: string
  releaseId: string
  state: string
  resource: CollectionResource
}

export interface CollectionPage {
  items: CollectionItem[]
  nextCursor: string | null
  asOf: string
  total: number
}

/** `message` is a code. */
export type CollectionResult<Data> = { ok: true; data: Data } | { ok: false; message: string }

const AVAILABILITIES = ['available', 'private', 'deleted', 'unavailable'] as const
const KINDS = ['novel', 'drama'] as const
/** Nobody else's interactions belong into this list. */
const FOREIGN_KEYS = ['actorId', 'userId', 'viewerId']
const LONGEST_CURSOR = 512

class CollectionError extends Error {}

function check(isRight: boolean, code: string): asserts isRight {
  if (!isRight) throw new CollectionError(code)
}

function guarded<Data>(decode: () => Data): CollectionResult<Data> {
  try {
    return { ok: true, data: decode() }
  } catch (error) {
    if (error instanceof CollectionError) return { ok: false, message: error.message }
    throw error
  }
}

/** Nothing for a value that can't be a cursor; null is one. */
export function readCursor(value: unknown): string | null | undefined {
  if (value === null) return null
  return isFilledText(value) && value.length <= LONGEST_CURSOR ? value.trim() : undefined
}

const firstText = (...values: unknown[]): string => values.find(isFilledText)?.trim() ?? ''
const firstPresent = (...values: unknown[]): unknown => values.find((value) => !isMissing(value))

export const unavailableCollectionItem = (
  releaseId: string,
  availability: CollectionResource['availability'],
): CollectionResource => ({
  releaseId,
  availability,
  contentKind: null,
  title: null,
  subtitle: null,
  coverUrl: null,
  coverMediaId: null,
})

export const decodeCollectionResource = (value: unknown, itemReleaseId: string): CollectionResult<CollectionResource> =>
  guarded(() => readResource(value, itemReleaseId))

function readResource(value: unknown, itemReleaseId: string): CollectionResource {
  const raw: RawRecord = isObjectRecord(value) ? value : {}
  const card = isObjectRecord(raw.publicContentCard) ? raw.publicContentCard : undefined
  const releaseId = firstText(raw.releaseId, card?.releaseId, itemReleaseId)
  const told = firstPresent(raw.availability, raw.resourceAvailability, raw.status, card?.availability)
  const availability = AVAILABILITIES.find((known) => known === told)
  check(releaseId !== '' && availability !== undefined, 'collection_resource_invalid')
  if (availability !== 'available') return unavailableCollectionItem(releaseId, availability)

  const { title, subtitle, coverUrl, coverMediaId, ...others } = card ?? raw
  const contentKind = KINDS.find((known) => known === others.contentKind)
  check(contentKind !== undefined, 'collection_resource_missing_content_kind')
  check(typeof title === 'string' && typeof subtitle === 'string', 'collection_resource_missing_public_fields')
  check(coverUrl === null || typeof coverUrl === 'string', 'collection_resource_invalid_cover')
  check(isMissing(coverMediaId) || typeof coverMediaId === 'string', 'collection_resource_invalid_cover')
  return {
    releaseId,
    availability,
    contentKind,
    title,
    subtitle,
    coverUrl,
    coverMediaId: firstText(coverMediaId) || null,
  }
}

function readItem(value: unknown, known: Set<string>): CollectionItem {
  const isForeign = !isObjectRecord(value) || FOREIGN_KEYS.some((key) => key in value)
  check(!isForeign, 'collection_page_invalid_item')
  const interactionId = firstText(firstPresent(value.interactionId, value.favoriteId))
  const releaseId = firstText(value.releaseId)
  const state = firstText(value.state)
  const isWhole = interactionId !== '' && releaseId !== '' && state !== '' && !known.has(interactionId)
  check(isWhole, 'collection_page_invalid_item')
  known.add(interactionId)
  const resource = firstPresent(value.resource, value.content, value.publicContentCard) ?? value
  return { interactionId, releaseId, state, resource: readResource(resource, releaseId) }
}

/** `cursor` is what the page was asked for with. One bad row costs the page, which can be asked for again. */
export function decodeCollectionPage(value: unknown, cursor?: string | null): CollectionResult<CollectionPage> {
  return guarded(() => {
    const items = isObjectRecord(value) ? value.items : undefined
    check(isObjectRecord(value) && Array.isArray(items), 'collection_page_missing_items')
    const nextCursor = readCursor(value.nextCursor)
    const total = nonNegativeSafeIntOrNull(Number(value.total))
    const { asOf } = value
    const isDated = typeof asOf === 'string' && !Number.isNaN(Date.parse(asOf))
    check(nextCursor !== undefined && isDated && total !== null, 'collection_page_invalid_cursor_or_as_of')
    check(!cursor || cursor.trim() !== nextCursor, 'collection_page_cursor_not_advanced')
    const known = new Set<string>()
    return { items: items.map((item) => readItem(item, known)), nextCursor, asOf, total }
  })
}
