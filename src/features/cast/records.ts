/*
 * Turns untyped server answers about invitations into typed values. A list is decoded item by item
 * through the decoder for one invitation, which runs the schema and then adds the display fields,
 * read from the same raw object. Both decoders report malformed data as a result with a failure
 * code instead of throwing, and that code is the message attached to the schema rule that broke.
 * The receipt of a new invitation has a schema of its own, which callers run themselves.
 */
import * as v from 'valibot'
import { filledTrimmed } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { endOnArrival } from '@/platform/arrival'

/**
 * A state outside this list fails the whole record, because the schema picks from it. The type is
 * derived from the same array, so the two can't drift apart.
 */
const INVITATION_STATES = [
  'pending',
  'accepted',
  'declined',
  'rejected',
  'expired',
  'revoked',
  'exhausted',
  'account_mismatch',
  'failed',
  'unknown',
] as const
export type CastInvitationState = (typeof INVITATION_STATES)[number]

/**
 * Unlike the invitation state, a review state that isn't listed here doesn't fail the record. It
 * is read as 'unknown', which no check for 'pending' will match.
 */
const REVIEW_STATES = ['pending', 'accepted', 'declined', 'reupload_requested'] as const
/** What the author says of the material. */
export type CastCreatorReviewState = (typeof REVIEW_STATES)[number] | 'unknown'

const PUBLISHED_WORK_LABEL = '当前可读的已发布作品'

/** How the pages show the work. */
export interface CastWorkFields {
  workTitle?: string
  coverUrl: string | null
  workReferenceLabel: typeof PUBLISHED_WORK_LABEL | null
}

/**
 * Never fails: a field that can't be used falls back alone. A cover of '/covers/a.jpg' is kept,
 * while 'data:image/png' or a missing one gives null. A title that isn't text leaves the key out
 * altogether, and the label is taken over when it equals the known one exactly.
 */
export function castWorkFields(invitation: unknown): CastWorkFields {
  const { workTitle, coverUrl, workReferenceLabel } = isObjectRecord(invitation) ? invitation : {}
  return {
    ...(typeof workTitle === 'string' && { workTitle }),
    coverUrl: typeof coverUrl === 'string' && /^(https?:|\/)/.test(coverUrl) ? coverUrl : null,
    workReferenceLabel: workReferenceLabel === PUBLISHED_WORK_LABEL ? PUBLISHED_WORK_LABEL : null,
  }
}

const NOT_A_RECORD = 'cast_invitation_summary_decode_failed'
const INCOMPLETE = 'cast_invitation_summary_required_missing'
const BAD_AUTHORIZATION = 'cast_invitation_authorization_version_invalid'
const BAD_MATERIAL = 'cast_invitation_material_revision_invalid'
const BAD_REVIEW = 'cast_invitation_review_fields_invalid'

const required = v.message(filledTrimmed, INCOMPLETE)
const reviewText = v.string(BAD_REVIEW)
/**
 * Checks that the text can be parsed as a date but keeps it as text, so readers have to parse it
 * again. 'soon' and an empty text are both refused.
 */
const instant = v.pipe(
  reviewText,
  v.check((text) => !Number.isNaN(Date.parse(text)), BAD_REVIEW),
)
const knownReviewState = (text: string): CastCreatorReviewState =>
  REVIEW_STATES.find((state) => state === text) ?? 'unknown'

/** The fields are checked in this order; the first that breaks a rule names the failure. */
export const castInvitationSchema = v.object(
  {
    invitationId: required,
    assetId: required,
    roleId: required,
    state: v.pipe(required, v.picklist(INVITATION_STATES, INCOMPLETE)),
    authorizationVersion: v.nullish(
      v.pipe(v.number(BAD_AUTHORIZATION), v.safeInteger(BAD_AUTHORIZATION), v.minValue(1, BAD_AUTHORIZATION)),
      null,
    ),
    materialRevision: v.nullish(
      v.pipe(v.number(BAD_MATERIAL), v.safeInteger(BAD_MATERIAL), v.minValue(0, BAD_MATERIAL)),
      null,
    ),
    expiresAt: v.nullish(instant, null),
    mediaId: v.nullish(reviewText, null),
    respondedAt: v.nullish(instant),
    creatorReviewState: v.nullish(v.pipe(reviewText, v.transform(knownReviewState)), 'unknown'),
    reviewReason: v.nullish(
      v.pipe(
        reviewText,
        v.transform((text) => text.trim() || null),
      ),
      null,
    ),
    reviewedAt: v.nullish(instant, null),
  },
  INCOMPLETE,
)

/**
 * Derived from the output of the schema, so defaults and transforms are already in it: a missing
 * `mediaId` is null here, not undefined.
 */
type DecodedInvitation = v.InferOutput<typeof castInvitationSchema>
/** One invitation as the lists give it. */
export type CastInvitationSummary = Omit<DecodedInvitation, 'respondedAt'> & CastWorkFields & { respondedAt?: string }

export type CastDecodeResult<T> = { ok: true; data: T } | { ok: false; code: string }

export function decodeCastInvitationSummary(sent: unknown): CastDecodeResult<CastInvitationSummary> {
  if (!isObjectRecord(sent)) return { ok: false, code: NOT_A_RECORD }
  // Stopping at the first issue makes the order of the schema's keys decide the code. With a blank
  // `roleId` and a broken `expiresAt`, the role is what gets reported.
  const result = v.safeParse(castInvitationSchema, sent, { abortEarly: true })
  if (!result.success) return { ok: false, code: result.issues[0].message }
  // A null or missing answer time has to leave the key absent, as the summary type has it optional
  // and not nullable. An empty text can't get this far, so testing for truth is enough.
  const { respondedAt, ...invitation } = result.output
  // The display fields are read from the raw object, since the schema drops keys it doesn't
  // declare.
  return { ok: true, data: { ...invitation, ...(respondedAt && { respondedAt }), ...castWorkFields(sent) } }
}

/** What the invitee has agreed to: to be seen and heard in this role. */
export const hasConfirmedCastAuthorization = ({ state, authorizationVersion }: CastInvitationSummary): boolean =>
  state === 'accepted' && authorizationVersion !== null && authorizationVersion > 0

export interface CastInvitationList {
  items: CastInvitationSummary[]
  /**
   * As the server counts, so it may be larger than the number of `items` when the answer holds
   * just a part of them.
   */
  total: number
  facets: Record<'all' | 'pending' | 'accepted' | 'declined', number>
}

/**
 * Zero is a valid count and stays. Values such as -1, 2.5 or '3' give the fallback, so a bad count
 * never spoils the list.
 */
const countOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : fallback

/** One invitation that can't be read spoils the list. */
export function decodeCastInvitationList(sent: unknown): CastDecodeResult<CastInvitationList> {
  if (!isObjectRecord(sent) || !Array.isArray(sent.items)) {
    return { ok: false, code: 'cast_invitation_list_decode_failed' }
  }
  const items: CastInvitationSummary[] = []
  for (const [index, item] of sent.items.entries()) {
    const result = decodeCastInvitationSummary(item)
    // Position and inner code are kept for diagnosis. A third item without a role gives
    // 'cast_invitation_item_decode_failed:2:cast_invitation_summary_required_missing'.
    if (!result.ok) return { ok: false, code: `cast_invitation_item_decode_failed:${index}:${result.code}` }
    items.push(result.data)
  }
  // Facets may be missing entirely. Then `all` becomes the number of items read, while the other
  // three become 0 and aren't counted from the items.
  const { all, pending, accepted, declined } = isObjectRecord(sent.facets) ? sent.facets : {}
  const facets = {
    all: countOr(all, items.length),
    pending: countOr(pending, 0),
    accepted: countOr(accepted, 0),
    declined: countOr(declined, 0),
  }
  return { ok: true, data: { items, total: countOr(sent.total, items.length), facets } }
}

/** What comes back when an invitation was made. After a broken answer there may be one or none. */
export const castInvitationReceiptSchema = v.object({
  invitationId: filledTrimmed,
  assetId: filledTrimmed,
  state: v.literal('pending'),
  expiresAt: v.pipe(instant, v.transform(endOnArrival)),
  /** Opens the invitation to anybody who holds the link. Never keep or log it. */
  token: filledTrimmed,
})
/**
 * The type after decoding: `expiresAt` has passed through `endOnArrival`, so decode a receipt
 * once, when it arrives.
 */
export type CastInvitationReceipt = v.InferOutput<typeof castInvitationReceiptSchema>
