/*
 * Turns unknown data about promo productions into typed records, or refuses it. Small field
 * schemas are combined into larger ones, and the exported types are inferred from those same
 * schemas, so a rule and its type change together. The decoders at the end wrap a schema and throw
 * one common error on a breach, while the source check answers with a boolean instead. Nothing is
 * kept between calls.
 */
import * as v from 'valibot'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import {
  areUnique,
  filledUpTo,
  id,
  listOf,
  mediaRef,
  optional,
  orNull,
  requirementKind,
  text,
} from '../workbench/records/fields'
import { invalidPromoData } from './promo-service-error'

/**
 * Reads a flag without ever refusing the record around it: only a literal true gives true. A
 * missing flag gives false, and so does a wrong value such as 'yes', through the fallback.
 */
const isTrue = v.fallback(
  v.pipe(
    v.optional(v.literal(true)),
    v.transform((value) => value === true),
  ),
  false,
)
/**
 * Fractions pass, but negative, infinite and NaN values are refused, as is anything above the
 * largest safe integer.
 */
const time = orNull(v.pipe(v.number(), v.finite(), v.minValue(0), v.maxValue(Number.MAX_SAFE_INTEGER)))
const issueCode = orNull(text(96))
const state = text(80)

/**
 * The entries of the media reference are spread in, so its rules hold here too. The role tells the
 * media of one item apart and must not repeat there.
 */
const mediaSchema = v.object({ ...mediaRef.entries, role: id })
export type PromoItemMedia = v.InferOutput<typeof mediaSchema>

const eventFields = { operation_key: id, package_ref: id }
const ofItem = { item_ref: id, subject_digest: sha256Digest }
/**
 * Accepts an empty or absent comment and yields an empty string, so that every event has a string
 * as its comment. An event that takes no comment is refused when it carries text.
 */
const noComment = v.optional(v.literal(''), '')
/**
 * The action selects the rules. Accepting and giving feedback must name the item and the digest of
 * what was judged, and feedback also needs a comment that is not blank. Abandoning may have null
 * for both.
 */
const eventSchema = v.variant('action', [
  v.object({ ...eventFields, ...ofItem, action: v.literal('accepted'), comment: noComment }),
  v.object({ ...eventFields, ...ofItem, action: v.literal('feedback'), comment: filledUpTo() }),
  v.object({
    ...eventFields,
    action: v.literal('abandoned'),
    item_ref: orNull(id),
    subject_digest: orNull(sha256Digest),
    comment: noComment,
  }),
])
/** What its creator says about an item of a production. */
export type PromoEvent = v.InferOutput<typeof eventSchema>

/**
 * The pending event is held to the full event rules, so one bad event refuses the draft and the
 * creation that contains it.
 */
const draftSchema = v.object({
  item_ref: orNull(id),
  comment: v.optional(text(), ''),
  pending: orNull(eventSchema),
})
export type PromoDraft = v.InferOutput<typeof draftSchema>

/**
 * An item may come without media, but with no more than 16, and no two of them may share a role.
 */
const itemSchema = v.object({
  item_ref: id,
  package_ref: id,
  subject_digest: sha256Digest,
  state: v.picklist(['waiting', 'accepted', 'feedback']),
  subject: v.object({
    kind: requirementKind,
    subject_ref: id,
    definition: text(),
    media: v.pipe(
      listOf(mediaSchema, 16),
      v.check((media) => areUnique(media.map(({ role }) => role))),
    ),
  }),
})
/** A candidate that waits to be judged. */
export type PromoItem = v.InferOutput<typeof itemSchema>

/**
 * Serves both the items of a creation and the bindings of its requirements.
 */
const areItemsUnique = (items: { item_ref: string }[]): boolean => areUnique(items.map((item) => item.item_ref))

const requirementsSchema = v.pipe(
  v.object({
    bindings: v.pipe(
      listOf(
        v.object({ item_ref: id, requirement_id: id, kind: requirementKind, subject_ref: id, definition: text() }),
        2000,
      ),
      v.check((bindings) => areItemsUnique(bindings)),
    ),
    preparation_only: isTrue,
    summary: v.optional(
      listOf(
        v.object({
          requirement_id: id,
          required: v.boolean(),
          fulfillment_mode: v.picklist(['exact_asset', 'embedded_in', 'reference_supplement', 'excluded']),
        }),
        2000,
      ),
    ),
  }),
  v.check(({ bindings, summary }) => {
    // A summary may be absent, but one that is there must name the same requirements as the
    // bindings, in whatever order. Equal lengths, no repeats in the summary and every id found
    // among the bindings together prove a one-to-one match. Bindings r1 and r1 with summary r1 and
    // r2 have equal lengths, yet fail because r2 is not bound.
    if (!summary) return true
    const [bound, summed] = [bindings, summary].map((list) => list.map((entry) => entry.requirement_id))
    return (
      summed?.length === bound?.length &&
      areUnique(summed ?? []) &&
      summed?.every((one) => bound?.includes(one)) === true
    )
  }),
)

/** The points of one round of work. */
const billingSchema = v.pipe(
  v.object({
    state: v.picklist(['active', 'timed_out', 'settled']),
    round: v.pipe(wholeNumber, v.minValue(1)),
    /** In seconds. */
    deadline: time,
    cost_pending: v.boolean(),
    held_points: wholeNumber,
    settled_points: wholeNumber,
    released_points: wholeNumber,
  }),
  v.check((billing) => billing.state === 'active' || billing.deadline === null),
)

/**
 * The confirmation may be missing or null, but not an explicit undefined. Its count of ready
 * pictures may equal the total, never exceed it: 3 of 2 is refused.
 */
const firstAssetsSchema = v.object({
  state: v.picklist(['waiting_requirements', 'preparing', 'ready', 'partial', 'needs_attention', 'stopped']),
  items: listOf(
    v.object({
      kind: v.picklist(['character', 'prop', 'scene']),
      state: v.picklist(['queued', 'generating', 'ready', 'reused', 'needs_attention']),
      target_id: id,
      requirement_ids: listOf(id, 128),
      operation_key: orNull(id),
      issue_code: issueCode,
    }),
    2000,
  ),
  confirmation: v.exactOptional(
    v.nullable(
      v.pipe(
        v.object({
          ready: wholeNumber,
          total: wholeNumber,
          blocked: orNull(v.object({ display_name: text(200), issue_code: issueCode })),
        }),
        v.check(({ ready, total }) => ready <= total),
      ),
    ),
  ),
})
/** The pictures that are drawn before anybody has asked for them. */
export type PromoFirstAssets = v.InferOutput<typeof firstAssetsSchema>

/**
 * A delivery that awaits its content must still send media_id as null; leaving the key out refuses
 * the record. A stored delivery needs a real id there.
 */
const creationSchema = v.object({
  id,
  owner_id: id,
  work_id: id,
  version_id: id,
  origin: v.picklist(['mine', 'create']),
  title: text(),
  revision: wholeNumber,
  state,
  draft: draftSchema,
  items: v.pipe(
    listOf(itemSchema, 2000),
    v.check((items) => areItemsUnique(items)),
  ),
  requirements: orNull(requirementsSchema),
  final_delivery: optional(
    v.variant('state', [
      v.object({ state: v.literal('awaiting-content'), asset_id: id, media_id: v.null() }),
      v.object({ state: v.literal('stored'), asset_id: id, media_id: id }),
    ]),
  ),
  point_billing: optional(billingSchema),
  first_assets: optional(firstAssetsSchema),
  can_request_admission: isTrue,
  admission_recorded: isTrue,
  asset_handoff_ready: isTrue,
  revocation_pending: isTrue,
  assembly: orNull(
    v.object({
      state,
      issue_code: issueCode,
      next_attempt_at: time,
      retry_attempts: v.optional(wholeNumber, 0),
      last_retry_revision: orNull(wholeNumber),
      can_retry: isTrue,
    }),
  ),
  adoption: v.object({ state, issue_code: issueCode }),
})
/** One attempt to make a promo video of one version of a story. */
export type PromoCreationRecord = v.InferOutput<typeof creationSchema>

/**
 * Takes the schema first and the value later, so each exported decoder keeps the exact output type
 * of its schema.
 */
const decoder =
  <Schema extends v.GenericSchema>(schema: Schema) =>
  (value: unknown): v.InferOutput<Schema> => {
    // Stopping at the first issue loses nothing, because the issues are not passed on: callers
    // learn that the data is invalid, not which field was.
    const result = v.safeParse(schema, value, { abortEarly: true })
    if (!result.success) throw invalidPromoData()
    return result.output
  }

/**
 * The decoders for parts use the same schemas as the whole creation, so a part that arrives alone
 * meets the same rules as one inside a record.
 */
export const decodePromoCreation = decoder(creationSchema)
export const decodePromoDraft = decoder(draftSchema)
export const decodePromoPendingEvent = decoder(eventSchema)
export const decodePromoItemMedia = decoder(mediaSchema)
export const decodePromoPointBilling = decoder(billingSchema)
export const decodePromoFirstAssets = decoder(firstAssetsSchema)

const sourceSchema = v.object({ workId: id, versionId: id })
/** A version of a story, of which a video can be made. */
export type PromoSource = v.InferOutput<typeof sourceSchema>
/**
 * Narrows the value it was given and returns no decoded copy, so further keys on the object stay
 * there.
 */
export const isValidPromoSource = (source: unknown): source is PromoSource => v.is(sourceSchema, source)
