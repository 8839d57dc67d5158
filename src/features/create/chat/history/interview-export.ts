/*
 * Checks what the server says about an interview's export file and gives null for a value that
 * doesn't fit. The status of a job picks its schema: only ready carries m1Export, and there a bad
 * file makes the whole job invalid.
 */
import * as v from 'valibot'
import { decodeOrNull, lenient, positiveInteger, sha256Digest } from '@/lib/decode'

/**
 * The exportId allows no dot or slash and the file name must repeat it, so the name can't hold a
 * path.
 */
const exportSchema = v.pipe(
  v.object({
    exportId: v.pipe(v.string(), v.regex(/^[\w-]{1,160}$/)),
    fileName: v.string(),
    sha256: sha256Digest,
    bytes: positiveInteger,
    /** Grows with every newer export of the same interview. */
    captureCutoff: positiveInteger,
  }),
  v.check(({ exportId, fileName }) => fileName === `m1-events-${exportId}.json`),
)

/** All that was told in an interview, as a file. */
export type InterviewExport = v.InferOutput<typeof exportSchema>

export const decodeInterviewExport = (value: unknown): InterviewExport | null => decodeOrNull(exportSchema, value)

const exportJobSchema = v.variant('status', [
  v.object({
    ...jobFields(),
    status: v.picklist(['pending', 'running', 'ready_to_freeze', 'needs_story', 'failed']),
  }),
  v.object({ ...jobFields(), status: v.literal('ready'), m1Export: exportSchema }),
])

/**
 * A declaration, since the schema above calls it while the module loads; a const arrow function
 * would not be set yet.
 */
function jobFields() {
  return {
    jobId: v.pipe(v.string(), v.regex(/^[\w:-]{1,160}$/)),
    reason: lenient(v.pipe(v.string(), v.regex(/^[a-z0-9_]{1,80}$/))),
    message: lenient(v.pipe(v.string(), v.maxLength(300))),
  }
}

export type InterviewExportJob = v.InferOutput<typeof exportJobSchema>

export const decodeInterviewExportJob = (value: unknown): InterviewExportJob | null =>
  decodeOrNull(exportJobSchema, value)
