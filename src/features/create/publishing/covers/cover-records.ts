import * as v from 'valibot'
import { lenient, nonEmpty } from '@/lib/decode'

/** Whose cover it is: a story's or a video's. */
export type CoverRealm = 'novel' | 'drama'

export interface CoverOperationFailure {
  ok: false
  /** Shown as it is. Empty when the creator has changed their mind. */
  message: string
  /** Covers can't be kept or drawn here at all. */
  blocked: boolean
  status?: number
  /** The server's code, or the app's own. */
  serverCode?: string
}

export type CoverOperationResult<T = WorkCoverResult> = { ok: true; data: T } | CoverOperationFailure

const optionalText = lenient(nonEmpty)

export const uploadedCoverSchema = v.pipe(
  v.object({ mediaId: nonEmpty, coverUrl: optionalText }),
  v.transform(({ mediaId, coverUrl = mediaId }) => ({ mediaId, coverUrl })),
)

/** A cover, or a candidate for one. A server that doesn't name the candidate means the picture itself. */
export const workCoverSchema = v.pipe(
  v.object({
    mediaId: nonEmpty,
    coverUrl: optionalText,
    candidate: lenient(v.boolean()),
    candidateMediaId: optionalText,
    candidateUrl: optionalText,
    currentCoverMediaId: optionalText,
    currentCoverUrl: optionalText,
    metadataRevision: lenient(v.pipe(v.number(), v.safeInteger())),
    disclosureMark: optionalText,
  }),
  v.transform(({ mediaId, coverUrl = mediaId, candidate = false, disclosureMark, ...reply }) => ({
    mediaId,
    coverUrl,
    candidate,
    candidateMediaId: reply.candidateMediaId ?? (candidate ? mediaId : null),
    candidateUrl: reply.candidateUrl ?? (candidate ? coverUrl : null),
    currentCoverMediaId: reply.currentCoverMediaId ?? null,
    currentCoverUrl: reply.currentCoverUrl ?? null,
    metadataRevision: reply.metadataRevision ?? null,
    ...(disclosureMark && { disclosureMark }),
  })),
)

export type UploadedCover = v.InferOutput<typeof uploadedCoverSchema>
export type WorkCoverResult = v.InferOutput<typeof workCoverSchema>
