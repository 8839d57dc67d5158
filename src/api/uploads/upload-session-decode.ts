import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, positiveInteger, trimmedOrNull } from '@/lib/decode'

/** Where the bytes of one part may be put, and the headers to send along. */
const partGrantSchema = v.object({
  partNumber: positiveInteger,
  uploadUrl: filledTrimmed,
  headers: v.fallback(v.pipe(v.record(v.string(), v.unknown()), v.transform(keepTexts)), () => ({})),
})
export type UploadPartGrant = v.InferOutput<typeof partGrantSchema>

/** An entry that can't be read costs only itself. */
const partGrantsSchema = v.fallback(
  v.pipe(
    v.array(v.unknown()),
    v.transform((entries) => entries.map((entry) => decodePartGrant(entry)).filter((grant) => grant !== null)),
  ),
  () => [],
)

const uploadSessionSchema = v.object({
  uploadSessionId: filledTrimmed,
  /** "uploading", "finalizing", "verifying", "completed", "failed", "aborted", "expired", or one that the app doesn't know. */
  state: filledTrimmed,
  mediaId: trimmedOrNull,
  parts: partGrantsSchema,
  failureReason: trimmedOrNull,
})
export type UploadSessionRecord = v.InferOutput<typeof uploadSessionSchema>

export const decodeUploadSession = (data: unknown): UploadSessionRecord | null =>
  decodeOrNull(uploadSessionSchema, data)
export const decodePartGrant = (entry: unknown): UploadPartGrant | null => decodeOrNull(partGrantSchema, entry)
export const decodePartGrants = (entries: unknown): UploadPartGrant[] => v.parse(partGrantsSchema, entries)

function keepTexts(headers: Record<string, unknown>): Record<string, string> {
  const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'
  return Object.fromEntries(Object.entries(headers).filter(isText))
}
