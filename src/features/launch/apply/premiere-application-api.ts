/*
 * Talks to the server about free evenings, the progress of a premiere, signatures for invitations,
 * handed-in speeches and uploads to be ended. The calls for one premiere or upload trim the id
 * first and refuse an empty one. Where a preview is possible, it then returns a sample before the
 * client is touched. Otherwise the reply is decoded, and one that can't be read becomes a 'decode'
 * failure, except in the list of evenings. Thrown errors go through `callFailure`, so callers look
 * at the result instead of catching.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, nonEmpty, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { premierePath } from '../wire-rules'
import { applicationFailure, callFailure, type ApplicationResult } from './application-result'
import { decodeCeremonySubmission, type CeremonySubmission } from './ceremony-submission'
import {
  decodePremiereLockSnapshot,
  decodePremiereSlotOffer,
  type PremiereLockSnapshot,
  type PremiereSlotOffer,
} from './premiere-booking'
import { SAMPLE_SLOTS, sampleLockSnapshot, sampleSignature } from './preview-samples'

/**
 * Shared by the calls that can show a preview. The later types take away what a call doesn't use:
 * issuing a signature has no `signal`, and reading speeches has no preview.
 */
interface ReadOptions {
  /** A preview: samples are shown, and nothing is asked. */
  visualSeed?: boolean
  signal?: AbortSignal
}
type PremiereOptions = ReadOptions & { premiereId: string }

/** The evenings that are free. One that can't be read is left out. */
export async function fetchPremiereSlots({ visualSeed, signal }: ReadOptions = {}): Promise<
  ApplicationResult<readonly PremiereSlotOffer[]>
> {
  if (visualSeed) return { ok: true, data: SAMPLE_SLOTS }
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/premiere-slots', { signal })
    // A reply that isn't an object, or has no array of `items`, reads as no free evenings: `{}`
    // gives a success with an empty list, not a decode failure.
    const items = isObjectRecord(data) && Array.isArray(data.items) ? data.items : []
    return { ok: true, data: items.map(decodePremiereSlotOffer).filter((slot) => slot !== null) }
  } catch (error) {
    return callFailure(error, 'slots_fetch_failed')
  }
}

/** How far a premiere is with gathering its supporters. */
export async function fetchPremiereLockSnapshot(
  options: PremiereOptions,
): Promise<ApplicationResult<PremiereLockSnapshot>> {
  const { visualSeed, signal } = options
  const premiereId = options.premiereId.trim()
  // The id is checked before the preview, because the sample is built with it. An id of spaces
  // fails in both cases.
  if (!premiereId) return applicationFailure('invalid', 'premiere_id_required')
  if (visualSeed) return { ok: true, data: sampleLockSnapshot(premiereId) }
  try {
    // Encoded, 'p/1' becomes 'p%2F1'; a bare slash would start another path segment and ask for
    // something else.
    const path = `/api/v1/premieres/${encodeURIComponent(premiereId)}`
    const { data } = await getConsumerApiClient().request(path, { signal })
    const snapshot = decodePremiereLockSnapshot(data)
    return snapshot ? { ok: true, data: snapshot } : applicationFailure('decode', 'premiere_snapshot_decode_failed')
  } catch (error) {
    return callFailure(error, 'premiere_snapshot_failed')
  }
}

/**
 * A token and the matching purpose are required, so a signature made out for 'watch' counts as
 * unreadable. A missing `signatureId` is let through as empty text.
 */
const signatureSchema = v.object({
  signatureId: textOrEmpty,
  token: nonEmpty,
  premiereId: v.string(),
  purpose: v.literal('participate'),
  expiresAt: v.string(),
})
/** Lets the person who opens an invitation take part. */
export type PremiereSignature = Readonly<v.InferOutput<typeof signatureSchema>>

export async function issuePremiereSignature(
  options: Omit<PremiereOptions, 'signal'> & { purpose: 'participate' },
): Promise<ApplicationResult<PremiereSignature>> {
  const { purpose, visualSeed } = options
  const premiereId = options.premiereId.trim()
  if (!premiereId) return applicationFailure('invalid', 'premiere_id_required')
  if (visualSeed) return { ok: true, data: sampleSignature(premiereId) }
  try {
    // `as const` keeps `method` as the literal 'POST' instead of widening it to any string.
    const request = { method: 'POST', body: JSON.stringify({ purpose }) } as const
    const { data } = await getConsumerApiClient().request(premierePath(premiereId, 'signatures'), request)
    const signature = decodeOrNull(signatureSchema, data)
    return signature ? { ok: true, data: signature } : applicationFailure('decode', 'signature_issue_decode_failed')
  } catch (error) {
    return callFailure(error, 'signature_issue_failed')
  }
}

/** The speeches that were handed in with the application, and how far their voices are. */
export async function fetchPremiereCeremonySubmission(
  options: Omit<PremiereOptions, 'visualSeed'>,
): Promise<ApplicationResult<CeremonySubmission>> {
  const premiereId = options.premiereId.trim()
  if (!premiereId) return applicationFailure('invalid', 'premiere_id_required')
  try {
    const path = premierePath(premiereId, 'ceremony-submission')
    const { data } = await getConsumerApiClient().request(path, { signal: options.signal })
    const submission = decodeCeremonySubmission(data)
    // The decoder gives null when any required part is wrong, so a caller gets the speeches as a
    // whole or not at all.
    return submission
      ? { ok: true, data: submission }
      : applicationFailure('decode', 'ceremony_submission_decode_failed')
  } catch (error) {
    return callFailure(error, 'ceremony_submission_failed')
  }
}

/**
 * `aborted` can't be anything but true: an upload that hasn't ended is told by a failure, not by a
 * receipt.
 */
export interface UploadAbortReceipt {
  uploadSessionId: string
  aborted: true
}

/**
 * Ends an upload for good. Only the server's word that it was aborted counts; a session that ended in another way fails and
 * has its `state`.
 */
export async function abortMediaUploadSession(
  uploadSessionId: string,
): Promise<ApplicationResult<UploadAbortReceipt> & { state?: unknown }> {
  const id = uploadSessionId.trim()
  if (!id) return applicationFailure('invalid', 'upload_session_id_required')
  try {
    // Unlike the calls above, this one takes no `signal`, so its caller can't break it off.
    const path = `/api/v1/upload-sessions/${encodeURIComponent(id)}/abort`
    const { data } = await getConsumerApiClient().request(path, { method: 'POST' })
    if (!isObjectRecord(data)) return applicationFailure('decode', 'upload_abort_decode_failed')
    // A reply without an id as text is taken to be about the session that was asked for; a given
    // id is trimmed and must be the same.
    const ended = typeof data.uploadSessionId === 'string' ? data.uploadSessionId.trim() : id
    // Either sign of the end is enough. For 'u', a reply of `aborted: false` with the state
    // 'aborted' succeeds, while `aborted: true` for 'v' fails.
    const isOver = ended === id && (data.aborted === true || data.state === 'aborted')
    // `state` is passed on as it came, without a check of its type, so a caller has to test it
    // before use.
    if (!isOver) return { ...applicationFailure('decode', 'upload_abort_not_terminal'), state: data.state }
    return { ok: true, data: { uploadSessionId: id, aborted: true } }
  } catch (error) {
    return callFailure(error, 'upload_abort_failed')
  }
}
