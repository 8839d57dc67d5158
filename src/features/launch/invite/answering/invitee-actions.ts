/*
 * Sends a person's support or reservation for a premiere and turns what comes back into an outcome
 * that a page can show. Both requests follow the same order: check the parameters, branch off for
 * a preview, refuse simulate outside a preview, post, and decode the receipt against the premiere
 * and person asked for. Only a receipt that passes makes an outcome marked as confirmed by the
 * server. A refused or failed call becomes an outcome too, chosen by the server's code where that
 * is known.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiResponse } from '@/api/request-types'
import { premierePath } from '../../wire-rules'
import {
  decodeSupportAssistWireReceipt,
  decodeWatchReservationWireReceipt,
  type SupportAssistReceipt,
  type WatchReservationReceipt,
} from './wire-receipts'

/** A page that is only looked at. Nothing is sent, and nothing it shows is ever a success. */
interface Preview {
  visualSeed?: boolean
  offline?: boolean
  sandbox?: boolean
  /** What it is to look like. */
  simulate?: string
}
/**
 * One flag is enough, whatever the others say.
 */
const isPreview = ({ visualSeed, offline, sandbox }: Preview): boolean => Boolean(visualSeed || offline || sandbox)

/**
 * The two fields are tied together, so the compiler rejects an outcome that calls itself confirmed
 * on the evidence of a preview.
 */
type Evidence =
  | { serverConfirmed: true; evidenceSource: 'server' }
  | { serverConfirmed: false; evidenceSource: 'preview' }
const CONFIRMED = { serverConfirmed: true, evidenceSource: 'server' } as const

type SupportCounts = Pick<
  SupportAssistReceipt,
  'premiereId' | 'assistCount' | 'state' | 'revision' | 'deduplicated' | 'correlationId'
>
export type SupportAssistOutcome =
  | ({ kind: 'success' } & SupportCounts & Evidence)
  | ({ kind: 'duplicate'; message: string } & SupportCounts & Evidence)
  | { kind: 'expired' | 'failed'; message: string }
  | { kind: 'unknown'; message: string; correlationId: string }

const DUPLICATE_SUPPORT = '你已助力过，不可重复计入'
const SUPPORT_EXPIRED = { kind: 'expired', message: '助力链接已过期' } as const
const UNKNOWN = '结果未知，可回查'
const failed = (message: string) => ({ kind: 'failed' as const, message })

interface SupportAssist extends Preview {
  premiereId: string
  userId: string
  signatureToken?: string
}

/** Supports a premiere as the signed-in person. */
export async function requestSupportAssist(assist: SupportAssist): Promise<SupportAssistOutcome> {
  const { premiereId, userId, signatureToken } = assist
  // Either an id or a token will do, since a guest with a token may not be known by id yet. An id
  // of spaces counts as missing.
  if (!premiereId.trim() || !(userId.trim() || signatureToken)) return failed('助力参数不完整')
  // Has to stand before the post: this return is what keeps a preview from sending anything.
  if (isPreview(assist)) return previewSupport(assist)
  // Compared with undefined, so even an empty string is refused outside a preview.
  if (assist.simulate !== undefined) return failed('正式 API 模式不接受模拟助力结果')
  try {
    const { data, requestId } = await post(premiereId, 'assists', { signatureToken })
    // With a blank userId the receipt may name anybody; otherwise it has to name this person.
    const receipt = decodeSupportAssistWireReceipt(data, requestId, { premiereId, participantId: userId })
    // The call itself went through, so the words say that the result can still be looked up.
    if (!receipt) return failed('助力结果缺少服务端身份，可回查')
    // The person's id has done its work in the decoder and is left out of the outcome; the other
    // fields are passed on.
    const { participantId: _, ...counts } = receipt
    if (!receipt.deduplicated) return { kind: 'success', ...counts, ...CONFIRMED }
    return { kind: 'duplicate', message: DUPLICATE_SUPPORT, ...counts, ...CONFIRMED }
  } catch (error) {
    return supportFailure(error)
  }
}

/**
 * Gives a page the look that simulate asks for. Any value it does not know, 'success' or none at
 * all included, ends in a failure, so a preview never shows a support as counted.
 */
function previewSupport({ premiereId, simulate }: SupportAssist): SupportAssistOutcome {
  if (simulate === 'expired') return SUPPORT_EXPIRED
  if (simulate === 'unknown') {
    return { kind: 'unknown', message: UNKNOWN, correlationId: `corr-synth-assist-${premiereId}` }
  }
  if (simulate !== 'duplicate') return failed('visualSeed/offline/sandbox 不得伪造成功助力')
  return {
    kind: 'duplicate',
    message: DUPLICATE_SUPPORT,
    premiereId,
    assistCount: 48,
    state: 'booking',
    revision: 1,
    deduplicated: true,
    serverConfirmed: false,
    evidenceSource: 'preview',
    correlationId: `corr-preview-assist-${premiereId}`,
  }
}

/**
 * An error without a server code is treated as the code '', which matches no case and leads to the
 * error's own message.
 */
function supportFailure(error: unknown): SupportAssistOutcome {
  const code = failureFacts(error).serverCode ?? ''
  if (['cutoff_passed', 'link_expired', 'capability_expired'].includes(code)) return SUPPORT_EXPIRED
  const isUsed = code === 'capability_exhausted' || code === 'capability_invalid'
  return failed(isUsed ? '该签名链接已被使用或无效' : messageOf(error, 'assist_failed'))
}

export type WatchReservationOutcome =
  | {
      kind: 'confirmed'
      record: Pick<WatchReservationReceipt, 'reservationId' | 'premiereId' | 'revision' | 'correlationId'> &
        typeof CONFIRMED & {
          viewerId: string
          tier: string
          watchReserveCount: number
          confirmedAt: string
          friendAddedName: null
        }
    }
  | { kind: 'duplicate' | 'expired' | 'invalid_link' | 'failed'; message: string }
  | { kind: 'unknown'; message: string; correlationId: string }

const DUPLICATE_RESERVATION = { kind: 'duplicate', message: '你已预约过，不可重复计数' } as const

interface WatchReservation extends Preview {
  premiereId: string
  viewerId: string
  tier: string
  signatureToken?: string
  reminderChannel?: string
}

/** Reserves a seat as the signed-in person. */
export async function requestWatchReservation(reservation: WatchReservation): Promise<WatchReservationOutcome> {
  // The tier is not part of what is posted. It is only handed back in the record as the caller
  // gave it.
  const { premiereId, viewerId, tier, signatureToken, reminderChannel = 'push' } = reservation
  if (!premiereId.trim() || !(viewerId.trim() || signatureToken)) return failed('预约参数不完整')
  if (isPreview(reservation)) return previewReservation(reservation)
  if (reservation.simulate !== undefined) return failed('正式 API 模式不接受模拟预约结果')
  try {
    const { data, requestId } = await post(premiereId, 'reservations', { reminderChannel, signatureToken })
    const receipt = decodeWatchReservationWireReceipt(data, requestId, { premiereId, participantId: viewerId })
    if (!receipt) return failed('预约结果缺少服务端确认字段，可回查')
    const { reservationId, participantId, reservationCount, revision, correlationId } = receipt
    // The viewer comes from the receipt, because the one in the request may be empty. The
    // premiereId can be the requested one, since the decoder has already compared the two. The
    // time of confirmation is this device's clock when the receipt was read, not a time from the
    // server.
    const record = {
      reservationId,
      premiereId,
      viewerId: participantId,
      tier,
      watchReserveCount: reservationCount,
      revision,
      confirmedAt: new Date().toISOString(),
      friendAddedName: null,
      correlationId,
      ...CONFIRMED,
    }
    return { kind: 'confirmed', record }
  } catch (error) {
    // Tries the table first, then the error's message, then the fixed words.
    return (
      RESERVATION_FAILURES[failureFacts(error).serverCode ?? ''] ?? failed(messageOf(error, '预约结果未知，可回查'))
    )
  }
}

/**
 * As with support, a simulated success is refused. The known looks are 'unknown', 'duplicate' and
 * 'expired'.
 */
function previewReservation({ premiereId, simulate }: WatchReservation): WatchReservationOutcome {
  if (simulate === 'unknown') {
    return { kind: 'unknown', message: UNKNOWN, correlationId: `corr-synth-reserve-${premiereId}` }
  }
  if (simulate === 'duplicate') return DUPLICATE_RESERVATION
  if (simulate === 'expired') return { kind: 'expired', message: '邀请链接已过期' }
  return failed('visualSeed/offline/sandbox 不得伪造预约成功')
}

const GONE = { kind: 'expired', message: '邀请链接已过期或首映礼不存在' } as const
const FOR_SOMETHING_ELSE = { kind: 'invalid_link', message: '签名邀请链接不可用于本次预约' } as const
/**
 * Server codes and the outcomes they lead to; codes that mean the same to a visitor share one
 * object. The table is read when a call fails, so it may stand below the function that uses it,
 * but the constants it names must be declared above it.
 */
const RESERVATION_FAILURES: Readonly<Record<string, WatchReservationOutcome>> = {
  duplicate_reservation: DUPLICATE_RESERVATION,
  already_reserved: DUPLICATE_RESERVATION,
  premiere_not_found: GONE,
  invite_expired: GONE,
  capability_expired: { kind: 'expired', message: '签名邀请链接已过期' },
  capability_invalid: { kind: 'invalid_link', message: '签名邀请链接无效' },
  capability_exhausted: { kind: 'failed', message: '签名邀请链接已被使用' },
  capability_purpose_mismatch: FOR_SOMETHING_ELSE,
  capability_revoked: FOR_SOMETHING_ELSE,
}

/**
 * JSON.stringify leaves out keys whose value is undefined, so without a token the body simply has
 * no signatureToken.
 */
const post = (premiereId: string, call: string, body: object): Promise<ApiResponse> =>
  getConsumerApiClient().request(premierePath(premiereId, call), { method: 'POST', body: JSON.stringify(body) })

/**
 * An error with an empty message gets the fallback, as does a thrown value that is not an Error.
 */
const messageOf = (error: unknown, fallback: string): string => (error instanceof Error && error.message) || fallback
