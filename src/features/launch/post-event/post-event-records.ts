/*
 * Checks what the server publishes after a premiere and shapes it for the pages. The schemas
 * decide what is acceptable; the two decoders then compare the premiere with the wanted one and
 * build a result with the content and its publication kept apart. They return null instead of
 * throwing, and the api turns that into a `decode` failure. What the wire does not carry is set to
 * null, not to zero.
 */
import * as v from 'valibot'
import { filled, filledTrimmed, lenientOrNull, trimmedOrNull, wholeNumber } from '@/lib/decode'

/**
 * Starts at 1, so a real revision is above the 0 that the loader assumes when it has no copy.
 */
const revision = v.pipe(v.number(), v.integer(), v.minValue(1))

/**
 * The id is encoded, so `a/b` becomes `a%2Fb` and stays one segment. The poster schema compares
 * with this exact text.
 */
export const posterAssetPath = (premiereId: string): string =>
  `/api/v1/premieres/${encodeURIComponent(premiereId)}/poster/asset`

/**
 * The fields that posters and reports share. Anything but a literal true in `serverConfirmed`
 * fails the whole body. `synthetic` may be absent, and fails only when it is true.
 */
const publicationFields = {
  premiereId: filledTrimmed,
  revision,
  publishAt: filledTrimmed,
  publicationId: trimmedOrNull,
  publicationState: lenientOrNull(v.picklist(['pending', 'published'])),
  serverConfirmed: v.literal(true),
  /** A sample is never taken for what the server has published. */
  synthetic: v.optional(v.custom<false>((value) => value !== true)),
}

/**
 * The picture's address may be absent or empty, an https address, or the asset path of this same
 * premiere. For `rain`, the asset path of another premiere is refused, and so is a plain http
 * address. The check sees the address already trimmed.
 */
export const postEventPosterSchema = v.pipe(
  v.object({
    ...publicationFields,
    mediaId: filledTrimmed,
    assetUrl: v.nullish(v.pipe(v.string(), v.trim())),
    recipientRole: lenientOrNull(v.picklist(['guest', 'viewer', 'creator', 'admin'])),
    dramaTitle: trimmedOrNull,
    premiereDate: trimmedOrNull,
    audienceCount: lenientOrNull(wholeNumber),
    giftCount: lenientOrNull(wholeNumber),
    topDanmaku: lenientOrNull(v.array(filledTrimmed)),
  }),
  v.check(
    ({ assetUrl, premiereId }) =>
      !assetUrl || /^https:\/\/\S+$/i.test(assetUrl) || assetUrl === posterAssetPath(premiereId),
  ),
)

/**
 * `checkInRate` is a percentage with both ends allowed: 0 and 100 pass, 100.5 fails. A value of
 * 0.45 passes as well, and means less than one percent.
 */
export const postEventReportSchema = v.object({
  ...publicationFields,
  dramaTitle: filledTrimmed,
  metrics: v.object({
    checkInRate: v.pipe(v.number(), v.minValue(0), v.maxValue(100)),
    gifts: wholeNumber,
    seatDistribution: v.record(filled, wholeNumber),
  }),
})

/**
 * Both literals have to match, so a receipt that was not accepted does not decode. Whether it
 * belongs to the share that was sent is checked by the caller.
 */
export const posterShareReceiptSchema = v.object({
  eventId: v.string(),
  premiereId: v.string(),
  clientEventId: v.string(),
  channel: v.literal('native_share'),
  receiptAccepted: v.literal(true),
})
export type PosterShareReceipt = v.InferOutput<typeof posterShareReceiptSchema>

export interface PostEventPublication {
  premiereId: string
  revision: number
  publishAt: string
  publicationId: string | null
  /**
   * Called `publicationState` on the wire.
   */
  state: 'pending' | 'published' | null
  serverConfirmed: true
}

/** What each guest keeps of an evening. */
export interface PostEventPoster {
  premiereId: string
  /**
   * The wire schema has no such field, so the decoder sets null.
   */
  creatorId: string | null
  revision: number
  serverConfirmed: true
  /**
   * Comes from `mediaId` on the wire.
   */
  assetId: string
  recipientRole: 'guest' | 'viewer' | 'creator' | 'admin' | null
  /** Null as long as there is no picture. */
  assetUrl: string | null
  dramaTitle: string | null
  premiereDate: string | null
  audienceCount: number | null
  giftCount: number | null
  topDanmaku: readonly string[] | null
}

/** What an author learns of their evening. Null is what nobody has counted. */
export interface PostEventReport {
  premiereId: string
  creatorId: string | null
  revision: number
  serverConfirmed: true
  /**
   * Null from the decoder below, as are the other figures here that the report schema does not
   * name.
   */
  aggregateId: string | null
  peakOnline: number | null
  /** In percent, as all rates are. */
  checkInRate: number
  danmaku: number | null
  gifts: number | null
  posterShareRate: number | null
  dramaReserve: number | null
  /** By the names of the zones, in the server's order. */
  seatDistribution: Readonly<Record<string, number>>
  seats: { guest: number; family: number; audience: number } | null
  emotions: readonly { tag: string; pct: number }[] | null
}

export interface PosterResult {
  premiereId: string
  /**
   * Repeated beside the poster because the loader compares revisions at the top level of a result.
   */
  revision: number
  poster: PostEventPoster
  publication: PostEventPublication
}

export interface ReportResult {
  premiereId: string
  revision: number
  dramaTitle: string
  report: PostEventReport
  publication: PostEventPublication
}

/**
 * Only the shared fields, so that the bodies of both schemas fit.
 */
type Published = Pick<
  v.InferOutput<typeof postEventReportSchema>,
  'premiereId' | 'revision' | 'publishAt' | 'publicationId' | 'publicationState' | 'serverConfirmed'
>

/**
 * Copies the fields by name, so that nothing else of the body gets into the publication.
 */
const publicationOf = (body: Published): PostEventPublication => {
  const { premiereId, revision: own, publishAt, publicationId, publicationState: state, serverConfirmed } = body
  return { premiereId, revision: own, publishAt, publicationId, state, serverConfirmed }
}

/** Null when it breaks a rule, or belongs to another premiere. */
export function decodePostEventPoster(value: unknown, wantedId: string): PosterResult | null {
  const { success, output: body } = v.safeParse(postEventPosterSchema, value)
  // The wanted id has to be trimmed already, as the adapter does it: an id with spaces around it
  // would match no body.
  if (!success || body.premiereId !== wantedId) return null
  const { premiereId, revision: own, serverConfirmed, mediaId: assetId, assetUrl } = body
  const { recipientRole, dramaTitle, premiereDate, audienceCount, giftCount, topDanmaku } = body
  // A missing address and an empty one both become null, so there is a single sign for having no
  // picture.
  const poster: PostEventPoster = {
    premiereId,
    creatorId: null,
    revision: own,
    serverConfirmed,
    assetId,
    recipientRole,
    assetUrl: assetUrl || null,
    dramaTitle,
    premiereDate,
    audienceCount,
    giftCount,
    topDanmaku,
  }
  return { premiereId, revision: own, poster, publication: publicationOf(body) }
}

/**
 * Refuses on the same grounds as the decoder of the poster. The title stays beside the report, not
 * in it.
 */
export function decodePostEventReport(value: unknown, wantedId: string): ReportResult | null {
  const { success, output: body } = v.safeParse(postEventReportSchema, value)
  if (!success || body.premiereId !== wantedId) return null
  const { premiereId, revision: own, serverConfirmed, dramaTitle, metrics } = body
  // The object schema drops keys it does not name, so the spread brings in just the rate, the
  // gifts and the seats by zone. The other figures are null, which keeps them apart from a counted
  // zero.
  const report: PostEventReport = {
    premiereId,
    revision: own,
    serverConfirmed,
    ...metrics,
    creatorId: null,
    aggregateId: null,
    peakOnline: null,
    danmaku: null,
    posterShareRate: null,
    dramaReserve: null,
    seats: null,
    emotions: null,
  }
  return { premiereId, revision: own, dramaTitle, report, publication: publicationOf(body) }
}
