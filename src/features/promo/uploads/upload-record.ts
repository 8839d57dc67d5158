import * as v from 'valibot'
import { decodeOrNull, filled, instant, positiveInteger, sha256Digest } from '@/lib/decode'

export const PROMO_UPLOAD_PART_SIZE_BYTES = 5_242_880
export const PROMO_UPLOAD_MAX_BYTES = 104_857_600

export interface PlannedPart {
  partNumber: number
  offsetBytes: number
  lengthBytes: number
}

const partCount = (sizeBytes: number): number => Math.ceil(sizeBytes / PROMO_UPLOAD_PART_SIZE_BYTES)

export function planUploadParts(sizeBytes: number): PlannedPart[] {
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 1 || sizeBytes > PROMO_UPLOAD_MAX_BYTES) {
    throw new Error('promo_upload_size_invalid')
  }
  return Array.from({ length: partCount(sizeBytes) }, (_, index) => {
    const offsetBytes = index * PROMO_UPLOAD_PART_SIZE_BYTES
    const lengthBytes = Math.min(PROMO_UPLOAD_PART_SIZE_BYTES, sizeBytes - offsetBytes)
    return { partNumber: index + 1, offsetBytes, lengthBytes }
  })
}

export type PromoUploadPhase =
  | 'idle'
  | 'staging'
  | 'hashing'
  | 'ready_to_upload'
  | 'uploading'
  | 'paused'
  | 'finalizing'
  | 'verifying'
  | 'completed'
  | 'failed'
  | 'cancel_pending'
  | 'cancelled'

/** How an upload stands. */
export interface PromoUploadSnapshot {
  taskId: string
  novelVersionId: string
  phase: PromoUploadPhase
  progressPercent: number
  completedBytes: number
  totalBytes: number
  assetId: string | null
  /** Once the server has checked the file. */
  mediaId: string | null
  stagedFileId: string | null
  /** Where the finished file can be played for a while. */
  localPreviewPath: string | null
  errorCode: string | null
}

export const stagedFileId = v.pipe(v.string(), v.regex(/^[\w-]{1,80}$/))
export const mediaType = v.picklist(['video/mp4', 'video/quicktime'])
const size = v.pipe(v.number(), v.safeInteger(), v.minValue(1), v.maxValue(PROMO_UPLOAD_MAX_BYTES))
const isFileName = (name: string): boolean =>
  name !== '' && name === name.trim() && !['.', '..'].includes(name) && !/[\\/:]/.test(name)

const confirmedPartSchema = v.strictObject({
  partNumber: positiveInteger,
  etag: filled,
  sha256: sha256Digest,
})
/** A part that the server has. */
export type ConfirmedUploadPart = v.InferOutput<typeof confirmedPartSchema>

/** A part that is told twice counts as it was told first. */
export function inPartOrder<Part extends { partNumber: number }>(parts: readonly Part[]): Part[] {
  const known = new Map([...parts].reverse().map((part) => [part.partNumber, part]))
  return [...known.values()].sort((one, other) => one.partNumber - other.partNumber)
}

const recordSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    taskId: filled,
    ownerUserId: filled,
    assetId: filled,
    novelVersionId: filled,
    stagedFileId,
    originalFilename: v.pipe(v.string(), v.check(isFileName)),
    contentSource: v.optional(v.picklist(['ai', 'non_ai'])),
    sizeBytes: size,
    mimeType: mediaType,
    sha256: sha256Digest,
    partSizeBytes: v.literal(PROMO_UPLOAD_PART_SIZE_BYTES),
    uploadSessionId: v.nullable(filled),
    confirmedParts: v.pipe(v.array(confirmedPartSchema), v.transform(inPartOrder)),
    state: v.picklist([
      'ready_to_upload',
      'uploading',
      'paused',
      'finalizing',
      'verifying',
      'completed',
      'failed',
      'cancel_pending',
    ]),
    updatedAt: instant,
  }),
  // Asked of a record with an impossible size, too.
  v.check(({ sizeBytes, confirmedParts }) =>
    confirmedParts.every(({ partNumber }) => partNumber <= partCount(sizeBytes)),
  ),
)

/** What lets an upload go on after a restart. */
export type PromoUploadRecord = v.InferOutput<typeof recordSchema>
export type PromoUploadRecordState = PromoUploadRecord['state']

/** One broken rule, and there is no record. */
export const readUploadRecord = (value: unknown): PromoUploadRecord | null => decodeOrNull(recordSchema, value)

/** How much of a file these parts are. Asked of a file that is too large as well, whose upload has to end. */
export const bytesInParts = (sizeBytes: number, partNumbers: readonly number[]): number =>
  partNumbers
    .map((number) => sizeBytes - (number - 1) * PROMO_UPLOAD_PART_SIZE_BYTES)
    .reduce((sum, rest) => sum + Math.min(PROMO_UPLOAD_PART_SIZE_BYTES, Math.max(0, rest)), 0)

export const percentOf = (completed: number, total: number): number =>
  total > 0 ? Math.min(100, Math.round((completed / total) * 100)) : 0

/** An upload that was going on when the app was closed comes back as a paused one. */
export function snapshotOfRecord(record: PromoUploadRecord): PromoUploadSnapshot {
  const { taskId, novelVersionId, state, sizeBytes, assetId, confirmedParts } = record
  const completedBytes = bytesInParts(
    sizeBytes,
    confirmedParts.map(({ partNumber }) => partNumber),
  )
  return {
    taskId,
    novelVersionId,
    assetId,
    stagedFileId: record.stagedFileId,
    phase: state === 'cancel_pending' || state === 'completed' ? state : 'paused',
    completedBytes,
    totalBytes: sizeBytes,
    progressPercent: percentOf(completedBytes, sizeBytes),
    mediaId: null,
    localPreviewPath: null,
    errorCode: null,
  }
}
