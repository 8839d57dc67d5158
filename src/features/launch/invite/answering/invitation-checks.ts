/*
 * Asks the server about an invitation before somebody answers it: the facts of the premiere, and
 * whether a token still counts for a purpose. Both functions refuse blank parameters without
 * sending anything, decode the answer with a schema and turn a failed call into a result, so
 * callers look at ok instead of catching.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, lenientOrNull, textOrEmpty } from '@/lib/decode'
import { applicationFailure, callFailure, type ApplicationResult } from '../../apply/application-result'
import { premierePath } from '../../wire-rules'

const textOrNull = lenientOrNull(v.string())
/**
 * An empty string becomes null too, so callers have one value to test for a time that was not
 * given.
 */
const filledOrNull = v.pipe(
  textOrNull,
  v.transform((text) => text || null),
)

const contextSchema = v.object({
  premiereId: v.string(),
  applicantId: textOrEmpty,
  dramaId: textOrEmpty,
  state: textOrEmpty,
  startsAt: filledOrNull,
  deadline: filledOrNull,
})
export type PremiereReservationContext = Readonly<v.InferOutput<typeof contextSchema>>

/** Whose premiere somebody is about to reserve a seat for, and until when. */
export async function fetchPremiereReservationContext(
  premiereId: string,
): Promise<ApplicationResult<PremiereReservationContext>> {
  if (!premiereId.trim()) return applicationFailure('invalid', '缺少首映礼标识')
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/premieres/${encodeURIComponent(premiereId)}`)
    const context = decodeOrNull(contextSchema, data)
    // Covers two cases at once: an answer that could not be decoded has no id here, and an answer
    // about 'snow' does not match a request for 'rain'.
    if (context?.premiereId !== premiereId) return applicationFailure('decode', '首映礼服务端回读不一致')
    return { ok: true, data: context }
  } catch (error) {
    return callFailure(error, 'premiere_fetch_failed')
  }
}

const verificationSchema = v.object({
  valid: v.boolean(),
  reasonCode: v.string(),
  premiereId: textOrNull,
  purpose: textOrNull,
  participantId: textOrNull,
  expiresAt: textOrNull,
})
export type SignatureVerification = Readonly<v.InferOutput<typeof verificationSchema>>

/** Whether an invitation still counts. */
export async function verifyPremiereSignature(options: {
  premiereId: string
  token: string
  purpose: string
  visualSeed?: boolean
}): Promise<ApplicationResult<SignatureVerification>> {
  const { premiereId, token, purpose, visualSeed } = options
  if (!premiereId.trim() || !token.trim()) return applicationFailure('invalid', 'signature_params_required')
  // Comes after the check for blanks, so even the sample needs a premiere and a token. It returns
  // before any request is made.
  if (visualSeed) {
    const sample = {
      valid: true,
      reasonCode: 'visual_seed',
      premiereId,
      purpose,
      participantId: `anon:visual:${token}`,
    }
    return { ok: true, data: { ...sample, expiresAt: '2099-12-31T12:00:00.000Z' } }
  }
  try {
    const request = { method: 'POST', body: JSON.stringify({ token, purpose }) }
    const { data } = await getConsumerApiClient().request(premierePath(premiereId, 'signatures/verify'), request)
    const verification = decodeOrNull(verificationSchema, data)
    // Here ok says only that the answer had the expected form. A token that was turned down also
    // arrives with ok true, with valid false and a reasonCode such as 'capability_invalid', so
    // callers must read valid as well.
    return verification
      ? { ok: true, data: verification }
      : applicationFailure('decode', 'signature_verify_decode_failed')
  } catch (error) {
    return callFailure(error, 'signature_verify_failed')
  }
}
