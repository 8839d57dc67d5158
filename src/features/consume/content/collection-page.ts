/*
 * Decodes pages of the viewer's likes or favourites into typed rows. The shared page decoder walks
 * through the rows and calls back here for each one, where the ids and the state are settled
 * before the work inside is read. A failed check throws, so the readers must run under guarded,
 * which turns the error into a refusal code.
 */
import { isObjectRecord } from '@/lib/object-record'
import { readAvailability, readCollectionResource, type CollectionResource } from './collection-resource'
import {
  check,
  decodeCursorPage,
  firstPresent,
  firstText,
  guarded,
  type CodedResult,
  type CursorPage,
} from './cursor-page'
import type { RawRecord } from './field-checks'

export interface CollectionItem {
  /** The like, or the favourite. */
  interactionId: string
  releaseId: string
  state: string
  resource: CollectionResource
}

export type CollectionPage = CursorPage<CollectionItem>

export const decodeCollectionResource = (value: unknown, itemReleaseId: string): CodedResult<CollectionResource> =>
  guarded(() => readResource(value, itemReleaseId))

function readResource(value: unknown, itemReleaseId: string): CollectionResource {
  const raw: RawRecord = isObjectRecord(value) ? value : {}
  const card = isObjectRecord(raw.publicContentCard) ? raw.publicContentCard : undefined
  // The outer record goes before the card, and the row's own id is the last resort.
  const releaseId = firstText(raw.releaseId, card?.releaseId, itemReleaseId)
  const availability = readAvailability(raw.availability, raw.resourceAvailability, raw.status, card?.availability)
  check(releaseId !== '' && availability !== undefined, 'collection_resource_invalid')
  // A card replaces the outer fields as a whole. A title that stands only beside the card is not
  // used.
  return readCollectionResource(card ?? raw, { releaseId, availability, name: 'collection_resource' })
}

function readItem(value: RawRecord): CollectionItem {
  // The choice is made before the text is checked, so an unusable interactionId that is present
  // fails the row even when there is a favoriteId.
  const interactionId = firstText(firstPresent(value.interactionId, value.favoriteId))
  const releaseId = firstText(value.releaseId)
  const state = firstText(value.state)
  check(interactionId !== '' && releaseId !== '' && state !== '', 'collection_page_invalid_item')
  // Without a nested work the row is read as the work itself.
  const resource = firstPresent(value.resource, value.content, value.publicContentCard) ?? value
  return { interactionId, releaseId, state, resource: readResource(resource, releaseId) }
}

/** `cursor` is what the page was asked for with. */
export function decodeCollectionPage(value: unknown, cursor?: string | null): CodedResult<CollectionPage> {
  // A total sent as the text "12" becomes 12, and a missing one becomes NaN.
  const counted = isObjectRecord(value) ? { ...value, total: Number(value.total) } : value
  const keyOf = ({ interactionId }: CollectionItem): string => interactionId
  return decodeCursorPage(counted, { name: 'collection_page', cursor, readItem, keyOf })
}
