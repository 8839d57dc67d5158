/*
 * Has an offer prepared for a proposal, and sends the yes to it. Answers are decoded by a schema
 * and then compared with the request they should belong to. Failures are caught and returned as
 * results, sorted by what the caller can do next: renew the offer, look up what happened, show a
 * shortfall of points or report a refusal.
 */
import * as v from 'valibot'
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { decode, filled, textOrEmpty } from '@/lib/decode'
import { isPointsInsufficientError } from '../../../billing/points-shortfall'
import { postCreation, postPatiently, THINKING_TIMEOUT_MS } from '../../../chat/api/creation-request'
import { withResponseTimeout } from '../../../chat/support/writing-contract-calls'
import { decodeAttempt } from '../../../chat/writing/generation-attempt'

const integer = v.pipe(v.number(), v.safeInteger())
const offerSchema = v.object({
  nativeHandoffId: filled,
  storyId: filled,
  /** "awaiting_approval" until somebody has said yes. */
  status: v.string(),
  /** The version of the project that the story will be written from. */
  projectVersion: integer,
  offerId: filled,
  assetSnapshotDigest: textOrEmpty,
  maximumPoints: integer,
  billingVersion: textOrEmpty,
  billingMode: textOrEmpty,
})

/** What a story will be written for. */
export type WritingOffer = v.InferOutput<typeof offerSchema>

const OUTDATED = ['creation_writing_proposal_stale', 'creation_writing_offer_stale']

type PreparedOffer = { ok: true; data: WritingOffer } | { ok: false; isOutdated: boolean }

export async function prepareOffer(nativeHandoffId: string): Promise<PreparedOffer> {
  try {
    const data = decode(offerSchema, await postPatiently('/novel-generations/prepare', { nativeHandoffId }))
    // An offer for another handoff is not used, but it isn't called outdated either.
    return data.nativeHandoffId === nativeHandoffId ? { ok: true, data } : { ok: false, isOutdated: false }
  } catch (error) {
    return { ok: false, isOutdated: OUTDATED.includes(failureFacts(error).serverCode ?? '') }
  }
}

/**
 * The loose object keeps the fields beside jobId, so that decodeAttempt gets the whole attempt.
 */
const receiptSchema = v.object({
  nativeHandoffId: v.string(),
  taskId: filled,
  status: v.picklist(['queued', 'running', 'done', 'failed', 'unknown']),
  attempt: v.optional(v.nullable(v.looseObject({ jobId: v.string() }))),
})
type ApprovalReceipt = v.InferOutput<typeof receiptSchema>

interface Approval {
  nativeHandoffId: string
  offerId: string
  /** The same yes keeps its id, however often it is sent. */
  clientRequestId: string
}

/** "unknown": the story may be on its way. Look before anybody says yes again. */
export type ApprovalOutcome =
  | { ok: true; data: ApprovalReceipt }
  | { ok: false; kind: 'points' | 'unknown' | 'outdated' | 'refused' }

export async function approveOffer(approval: Approval): Promise<ApprovalOutcome> {
  try {
    const request = postCreation('/novel-generations/approve', approval, { timeoutMs: THINKING_TIMEOUT_MS })
    const receipt = decode(receiptSchema, await withResponseTimeout(request, THINKING_TIMEOUT_MS))
    const isMeant = receipt.nativeHandoffId === approval.nativeHandoffId
    // An attempt has to name the same job as the receipt: taskId "t1" with jobId "t2" gives
    // "unknown", and so does an attempt that can't be decoded. Without an attempt, taskId is
    // compared with itself and passes.
    const jobId = receipt.attempt ? decodeAttempt(receipt.attempt)?.jobId : receipt.taskId
    return isMeant && jobId === receipt.taskId ? { ok: true, data: receipt } : { ok: false, kind: 'unknown' }
  } catch (error) {
    const code = failureFacts(error).serverCode ?? ''
    if (isPointsInsufficientError(error)) return { ok: false, kind: 'points' }
    // Asked before "outdated" and "refused", because those tell the caller that nothing was begun,
    // while here the story may already be under way.
    if (isOutcomeUnknown(error) || code === 'creation_native_generation_unknown') return { ok: false, kind: 'unknown' }
    return { ok: false, kind: OUTDATED.includes(code) ? 'outdated' : 'refused' }
  }
}
