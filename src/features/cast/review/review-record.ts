/*
 * Decides which invitation an author reviews, what a preview must look like, and when the two
 * belong together. A raw list is searched for one id, and the match goes through the shared
 * summary decoder before the review fields are added. The predicates at the end build on one
 * another: answered, then with material, then open to a decision.
 */
import * as v from 'valibot'
import { instant } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { decodeCastInvitationSummary, type CastInvitationSummary } from '../records'

/** An invitation as its author reviews it. */
export interface CastReviewRecord extends CastInvitationSummary {
  /**
   * A whole number from 0 up. A preview has to carry the same one, and a decision sends it back.
   */
  reviewRevision: number
  subjectId: string | null
}

const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

function decodeReviewRecord(sent: Record<string, unknown>, assetId: string): CastReviewRecord | undefined {
  const { reviewRevision, subjectId } = sent
  // An item may leave out its `assetId`, since the list was asked for by film. One that names
  // another film is refused.
  const isOfVideo = sent.assetId === undefined || sent.assetId === assetId
  // The id that was asked for is filled in, because the decoder requires one.
  const result = decodeCastInvitationSummary({ ...sent, assetId })
  if (!isOfVideo || !result.ok || !isRevision(reviewRevision)) return undefined
  // A blank subject counts as none, while a filled one is kept as sent, with its outer blanks.
  const isNamed = typeof subjectId === 'string' && subjectId.trim() !== ''
  return { ...result.data, reviewRevision, subjectId: isNamed ? subjectId : null }
}

/** Nothing when the video has no such invitation, or one that can't be read. */
export function findReviewRecord(
  sent: unknown,
  { assetId, invitationId }: { assetId: string; invitationId: string },
): CastReviewRecord | undefined {
  const items: unknown[] = isObjectRecord(sent) && Array.isArray(sent.items) ? sent.items : []
  // Other items are never decoded, so a broken neighbour doesn't hide this invitation, unlike in
  // the full list.
  const found = items.filter(isObjectRecord).find((item) => item.invitationId === invitationId)
  return found && decodeReviewRecord(found, assetId)
}

const IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp'] as const
const AUDIO_TYPES = [
  'audio/mpeg',
  'audio/mp3',
  'audio/wav',
  'audio/x-wav',
  'audio/aac',
  'audio/mp4',
  'audio/x-m4a',
  'audio/webm',
  'audio/ogg',
  'audio/flac',
] as const

/**
 * Spread into both variants, so pictures and sound follow the same rules. The address must be
 * absolute and free of blanks.
 */
const shared = {
  url: v.pipe(v.string(), v.regex(/^https?:\/\/\S+$/i)),
  expiresAt: instant,
  materialRevision: v.pipe(v.number(), v.safeInteger()),
  reviewRevision: v.pipe(v.number(), v.safeInteger()),
  mediaId: v.string(),
}
/** What somebody has sent, to be seen or heard for a few minutes. */
export const castPreviewSchema = v.variant('kind', [
  v.object({ kind: v.literal('image'), mimeType: v.picklist(IMAGE_TYPES), ...shared }),
  v.object({ kind: v.literal('audio'), mimeType: v.picklist(AUDIO_TYPES), ...shared }),
])
export type SentCastPreview = v.InferOutput<typeof castPreviewSchema>
/** The token ties what a player or a picture reports to this very preview. */
export type CastMaterialPreview = SentCastPreview & { token: string }

const isAnswered = ({ state, authorizationVersion, subjectId }: CastReviewRecord): boolean =>
  state === 'accepted' && authorizationVersion !== null && subjectId !== null

/** Also what was decided upon can still be seen. */
export const hasCastMaterial = (record: CastReviewRecord): boolean => isAnswered(record) && Boolean(record.mediaId)

/**
 * The revisions tie a preview to exactly this version. A record whose `materialRevision` is null
 * matches none, since a preview always carries a number.
 */
export const matchesCastPreview = (record: CastReviewRecord, preview: SentCastPreview): boolean =>
  isAnswered(record) &&
  preview.mediaId === record.mediaId &&
  preview.materialRevision === record.materialRevision &&
  preview.reviewRevision === record.reviewRevision

/**
 * Stricter than being visible: a revision of 0 or null can't be decided upon, and neither can a
 * record already decided.
 */
export const isCastReviewable = (record: CastReviewRecord): boolean =>
  hasCastMaterial(record) && record.creatorReviewState === 'pending' && (record.materialRevision ?? 0) > 0
