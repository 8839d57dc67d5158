import * as v from 'valibot'
import { decodeOrNull, filled, instant, positiveInteger, sha256Digest } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { inPartOrder } from './upload-record'

/** Where bytes may be sent: a whole address on the web, which can't smuggle in anything else. */
export function isUploadAddress(address: string): boolean {
  if (!address.trim() || /[\r\n\\]/.test(address)) return false
  try {
    const { protocol, hostname } = new URL(address)
    return /^https?:$/.test(protocol) && hostname !== ''
  } catch {
    return false
  }
}

const grantSchema = v.object({
  partNumber: positiveInteger,
  uploadUrl: v.pipe(v.string(), v.check(isUploadAddress)),
  expiresAt: instant,
  headers: v.record(v.string(), v.string()),
})
/** The permission to send one part. */
export type UploadPartGrant = v.InferOutput<typeof grantSchema>

const sessionSchema = v.object({
  uploadSessionId: filled,
  state: filled,
  mediaId: v.nullish(filled, null),
  failureReason: v.nullish(v.string(), null),
  ownerUserId: v.nullish(filled, null),
  expiresAt: v.nullish(instant, null),
  declaration: v.object({
    filename: filled,
    sizeBytes: positiveInteger,
    mimeType: filled,
    sha256: sha256Digest,
    partSizeBytes: positiveInteger,
    contentSource: v.fallback(v.optional(v.picklist(['ai', 'non_ai'])), undefined),
    partCount: positiveInteger,
  }),
  confirmedParts: v.pipe(
    v.array(v.object({ partNumber: positiveInteger, etag: filled, sha256: sha256Digest })),
    v.transform(inPartOrder),
  ),
  parts: v.pipe(v.optional(v.array(grantSchema), []), v.transform(inPartOrder)),
})
/** The upload of one final cut, as the server sees it. */
export type ManualPromoUploadSession = v.InferOutput<typeof sessionSchema>

/** Nothing at all when any part of it is wrong. */
export const decodeManualPromoUploadSession = (data: unknown): ManualPromoUploadSession | null =>
  decodeOrNull(sessionSchema, data)

/** A list that is missing names no grants. Null when one of them is wrong. */
export function decodeRenewedGrants(data: unknown): UploadPartGrant[] | null {
  const parts = isObjectRecord(data) ? data.parts : undefined
  return Array.isArray(parts) ? decodeOrNull(v.array(grantSchema), parts) : []
}

const CLASSES = {
  created: 'upload',
  uploading: 'upload',
  finalizing: 'poll',
  verifying: 'poll',
  completed: 'bind',
  failed: 'terminal',
  expired: 'terminal',
  aborted: 'terminal',
} as const

const stateOf = ({ state }: ManualPromoUploadSession): string => state.trim().toLowerCase()

/** What to do with a session next. */
export const classifyUploadSessionState = (session: ManualPromoUploadSession) =>
  Object.entries(CLASSES).find(([state]) => state === stateOf(session))?.[1] ?? 'unknown'

/** The film is there, and only the mark that tells how it was made could not be put into it. */
export const lacksContentMark = (session: ManualPromoUploadSession): boolean =>
  stateOf(session) === 'failed' && session.failureReason?.startsWith('aigc_metadata_') === true

export const sessionStateError = (session: ManualPromoUploadSession): Error =>
  new Error(`promo_upload_session_${stateOf(session) || 'unknown'}`)

/** Why a session came to nothing, in the server's own words where it has any. */
export const sessionFailure = (session: ManualPromoUploadSession): Error =>
  session.failureReason ? new Error(session.failureReason) : sessionStateError(session)
