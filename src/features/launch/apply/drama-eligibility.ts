/*
 * Asks the server whether one drama may have a premiere and turns the answer into a
 * `LaunchResult`. A bad id fails before any request; a reply is decoded against the schema and
 * must name the same drama. What is thrown on the way goes through `toHubFailure`.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'
import { toHubFailure } from '../hub/premiere-hub'
import { launchFailure, strictText, type LaunchResult } from '../wire-rules'

export const dramaEligibilitySchema = v.object({
  dramaId: strictText,
  title: strictText,
  eligible: v.boolean(),
  hasActivePremiere: v.boolean(),
  /** It is published by itself at a set time. */
  directPublishScheduled: v.boolean(),
})
export type DramaPremiereEligibility = Readonly<v.InferOutput<typeof dramaEligibilitySchema>>

/** Whether a drama may have a premiere now. */
export async function fetchDramaEligibility(
  dramaId: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<LaunchResult<DramaPremiereEligibility>> {
  // An id with spaces around it is refused, not trimmed: ' rain ' fails here.
  if (!dramaId || dramaId !== dramaId.trim()) return launchFailure('invalid', 'drama_id_invalid')
  try {
    const path = `/api/v1/dramas/${encodeURIComponent(dramaId)}/premiere-eligibility`
    const { data } = await getConsumerApiClient().request(path, { responseMode: 'raw', signal })
    const eligibility = decodeOrNull(dramaEligibilitySchema, data)
    // A reply that can't be decoded gives null, whose `dramaId` reads as undefined, so this one
    // test covers both that and an answer about another drama.
    if (eligibility?.dramaId !== dramaId) return launchFailure('decode', 'eligibility_decode_failed')
    return { ok: true, data: eligibility }
  } catch (error) {
    return toHubFailure(error)
  }
}
