/*
 * Posts a reservation for one premiere and turns whatever happens into a LaunchResult. The id is
 * checked before anything is sent, the answer must fit the schema and name the same premiere, and
 * what is thrown on the way goes through failureOf, which picks the kind and the words.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, wholeNumber } from '@/lib/decode'
import {
  isAbortedRequest,
  launchFailure,
  premierePath,
  parseStrictId,
  strictId,
  strictRevision,
  type LaunchResult,
} from '../wire-rules'

export const reservationSchema = v.object({
  reservationId: strictId,
  premiereId: strictId,
  participantId: strictId,
  reservationCount: wholeNumber,
  revision: strictRevision,
})
export type PremiereReservation = Readonly<v.InferOutput<typeof reservationSchema>>

/** For the signed-in person. */
export async function reservePremiere(
  premiereId: string,
  { reminderChannel = 'push', signal }: { reminderChannel?: string; signal?: AbortSignal } = {},
): Promise<LaunchResult<PremiereReservation>> {
  if (parseStrictId(premiereId) === null) return launchFailure('invalid', 'premiere_id_invalid')
  const path = premierePath(premiereId, 'reservations')
  const headers = { 'Content-Type': 'application/json' }
  try {
    const init = { method: 'POST', headers, body: JSON.stringify({ reminderChannel }), signal }
    const { data } = await getConsumerApiClient().request(path, init)
    const reservation = decodeOrNull(reservationSchema, data)
    // A failed decode gives null, whose premiereId reads as undefined and equals no string, so
    // this one comparison refuses both a malformed answer and one about another premiere.
    const isAsked = reservation?.premiereId === premiereId
    return isAsked ? { ok: true, data: reservation } : launchFailure('decode', 'reservation_decode_failed')
  } catch (error) {
    return failureOf(error)
  }
}

/**
 * The first match wins: `slot_started` is told before the status is looked at, and what matches
 * nothing, such as a timeout, counts as a network failure.
 */
function failureOf(error: unknown) {
  const { status, code, serverCode } = failureFacts(error)
  if (serverCode === 'slot_started') return launchFailure('invalid', '首映已开始，不能再预约')
  if (status === 401 || status === 403 || code === 'unauthorized' || code === 'forbidden') {
    return launchFailure('invalid', '登录状态已失效，请重新登录')
  }
  if (isAbortedRequest(error)) return launchFailure('aborted', '预约已取消')
  return launchFailure('network', '网络异常，请稍后重试')
}
