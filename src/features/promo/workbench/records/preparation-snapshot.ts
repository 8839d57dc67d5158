/*
 * Decodes the prepared views of several candidates and checks them against the queries that asked
 * for them; it also decodes pages of persons and lists of person uses. For a snapshot, the schema
 * judges each item alone, then items and queries are paired by position, and one item that does
 * not answer its query rejects the whole snapshot. Person records are checked but passed on as
 * they came, unknown keys included.
 */
import * as v from 'valibot'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import { id, orNull, text, versionRef, listOf, mediaRef, workbenchDecoder } from './fields'
import type { PromoVersionRef } from './fields'
import { useViewSchema, type PromoUseView } from './asset-use'
import { workbenchDataError } from '../workbench-error'

const snapshotSchema = v.object({
  scope_revision: sha256Digest,
  revision: sha256Digest,
  items: listOf(
    v.object({
      candidate_key: sha256Digest,
      state: v.picklist(['missing', 'pending', 'ready', 'blocked']),
      view: orNull(useViewSchema),
      issue_code: orNull(text(128)),
    }),
    8,
  ),
})
/** The views of several candidates, in the order in which they were asked for. */
export type PromoPreparationSnapshot = v.InferOutput<typeof snapshotSchema>
export type PromoPreparedItem = PromoPreparationSnapshot['items'][number]
type SnapshotItem = PromoPreparationSnapshot['items'][number]

interface WantedView {
  requirement_id: string
  expected_binding_revision: number
  library_version?: PromoVersionRef
}

/**
 * A wanted library version narrows the match to views of library origin or of the age-use purpose;
 * without one, requirement and binding revision are enough.
 */
const isOf = (view: PromoUseView, wanted: WantedView): boolean =>
  view.requirement_id === wanted.requirement_id &&
  view.expected_binding_revision === wanted.expected_binding_revision &&
  (!wanted.library_version || view.origin === 'library' || view.purpose_version === 'promo-character-age-use.v1')

/**
 * 'missing' must come without a view, 'pending' and 'ready' must have one, and 'blocked' may do
 * either. A view that is there must carry the item's own state, so 'ready' around a view in
 * another state is refused.
 */
function answers({ state, view }: SnapshotItem, wanted: WantedView | undefined): boolean {
  if (!wanted || (state === 'missing' && view)) return false
  return view ? view.state === state && isOf(view, wanted) : state === 'missing' || state === 'blocked'
}

export function decodePromoPreparationSnapshot(
  value: unknown,
  wanted: readonly WantedView[],
): PromoPreparationSnapshot {
  const snapshot = workbenchDecoder(snapshotSchema)(value)
  const isWhole = snapshot.items.length === wanted.length
  // The length counts too, since pairing by index alone would not notice queries left over at the
  // end.
  if (!isWhole || !snapshot.items.every((item, index) => answers(item, wanted[index]))) throw workbenchDataError()
  return snapshot
}

/** What is checked here is passed on with everything that came with it: the person library compares it whole. */
const asSent = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.custom<v.InferOutput<Schema> & Record<string, unknown>>((value) => v.is(schema, value))

const personSchema = v.object({
  person_id: id,
  display_name: text(200),
  composition_revision: wholeNumber,
  base_library: v.nullable(versionRef),
  base_media: listOf(mediaRef, 32),
  periods: listOf(
    v.object({ period_id: id, label: text(200), library_version: versionRef, media: listOf(mediaRef, 32) }),
    32,
  ),
  display_path: v.exactOptional(text(512)),
})

/**
 * The page itself is parsed, so unknown keys beside items are dropped, while each person inside
 * stays whole.
 */
export const decodePromoPersonPage = (value: unknown, limit: 4 | 20) =>
  workbenchDecoder(v.object({ items: listOf(asSent(personSchema), limit), next_cursor: v.nullable(text(8000)) }))(value)

const personUseSchema = v.object({
  operation_key: id,
  view_ref: id,
  kind: v.picklist(['person-role', 'person-generation']),
  state: v.picklist(['pending', 'blocked', 'completed', 'unbound']),
})
export const decodePromoPersonUses = workbenchDecoder(listOf(asSent(personUseSchema), 2000))
