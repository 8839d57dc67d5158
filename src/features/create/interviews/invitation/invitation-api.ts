/*
 * Talks to the interview service for both sides: the owner, who lists interviews and makes
 * invitations, and the invited person, who reads an invitation, exchanges it for the right to
 * answer, submits, and later asks for the receipt. Every call but the making of an invitation goes
 * through one helper that turns a thrown error into a failure result, so callers look at ok
 * instead of catching. Making an invitation uses sendOnce and keeps its unfinished orders in a map
 * shared by the whole module.
 */
import type { ApiRequestOptions } from '@/api/request-client'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { newKey, sendOnce } from '@/api/send-once'
import { decode } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { createUuid } from '@/platform/random'
import {
  createdInviteSchema,
  decodeInterviews,
  interviewInviteSchema,
  interviewRecordSchema,
  inviteExchangeSchema,
  type InterviewRecord,
} from '../interview-records'
import { noCacheHeaders } from '../no-cache-headers'
import { validateAnswerReceipt, type AnswerReceipt, type AnswerRequest } from './answer-receipt'
import {
  capabilityDecisionKind,
  CLOSED_TEXTS,
  interviewErrorCode,
  interviewErrorStatus,
  interviewFailure,
  isInterviewUnavailable,
  type InterviewResult,
} from './interview-failure'

const INTERVIEWS = '/api/v1/interviews'
const INVITES = '/api/v1/interview-invites'
const ANSWERS = '/api/v1/invites/interviews/answers'
const RECEIPT_VERSION = 1

/**
 * The reader runs inside the try as well, so a reply it can't decode ends as a failure result just
 * like a failed request. A fallback given as a function can choose its text by the error.
 */
async function request<T>(
  path: string,
  read: (data: unknown) => T,
  fallback: string | ((error: unknown) => string),
  options?: ApiRequestOptions,
): Promise<InterviewResult<T>> {
  try {
    const { data } = await getConsumerApiClient().request(path, options)
    return { ok: true, data: read(data) }
  } catch (error) {
    return interviewFailure(error, typeof fallback === 'string' ? fallback : fallback(error))
  }
}

const post = (body?: object): ApiRequestOptions => ({ method: 'POST', ...(body && { body: JSON.stringify(body) }) })

/** What its owner reads when an interview can't be used. */
const unavailableOr = (fallback: string) => (error: unknown) =>
  isInterviewUnavailable(interviewErrorCode(error), interviewErrorStatus(error)) ? '采访已不可用，请重新读取' : fallback

/** What an invited person reads when the invitation is closed. */
const closedOr = (fallback: string) => (error: unknown) => {
  const closed = capabilityDecisionKind(interviewErrorCode(error))
  return closed ? CLOSED_TEXTS[closed] : fallback
}

export const fetchInterviewInvite = (inviteId: string) =>
  request(
    `${INVITES}/${encodeURIComponent(inviteId)}`,
    (data) => {
      const { inviteState, ...interview } = decode(interviewInviteSchema, data)
      return { interview, inviteState }
    },
    closedOr('暂时无法读取邀请，请重新打开链接'),
  )

/** Gives the right to answer. The holder of the link may ask for it until there is an answer. */
export const exchangeInterviewInvite = (inviteId: string) =>
  request(
    `${INVITES}/${encodeURIComponent(inviteId)}/exchange`,
    (data) => decode(inviteExchangeSchema, data),
    closedOr('暂时无法开始采访，请重新打开邀请'),
    post(),
  )

export const fetchInterviews = (): Promise<InterviewResult<InterviewRecord[]>> =>
  request(INTERVIEWS, decodeInterviews, '请稍后重试', { headers: noCacheHeaders })

export const fetchOwnedInterview = (interviewId: string): Promise<InterviewResult<InterviewRecord>> =>
  request(
    `${INTERVIEWS}/${encodeURIComponent(interviewId)}`,
    (data) => decode(interviewRecordSchema, data),
    unavailableOr('采访记录读取失败'),
  )

/** By interview: what may have been made. A repetition asks for this very invitation, so it is made once. */
const openInvites = new Map<string, { expiresAt: string; key: string }>()

/**
 * The stored order wins over the arguments: if a first call with expiry A ends open, a second call
 * with expiry B still sends A under the same Idempotency-Key. B takes effect only after the first
 * order was removed.
 */
export async function createInterviewInvite({ interviewId, expiresAt }: { interviewId: string; expiresAt: string }) {
  const order = openInvites.get(interviewId) ?? { expiresAt, key: newKey(`interview-invite-${createUuid()}`) }
  // Stored before the first await, so a second call made meanwhile finds the same key instead of
  // making its own.
  openInvites.set(interviewId, order)
  const { key } = order
  const outcome = await sendOnce({
    key,
    async send() {
      const path = `${INTERVIEWS}/${encodeURIComponent(interviewId)}/invites`
      const options = { ...post({ expiresAt: order.expiresAt }), headers: { 'Idempotency-Key': key } }
      return decode(createdInviteSchema, (await getConsumerApiClient().request(path, options)).data)
    },
  })
  // An open outcome keeps the order for the next try. Any other one ends it, and the next call
  // gets a fresh key and its own expiry.
  if (outcome.kind !== 'open') openInvites.delete(interviewId)
  if (outcome.kind === 'done') return { ok: true, data: outcome.data } as const
  return interviewFailure(outcome.error, unavailableOr('发送失败')(outcome.error))
}

export const isSupportedExchange = ({
  invitationId,
  receiptVersion,
}: {
  invitationId: string
  receiptVersion?: number
}) => invitationId !== '' && receiptVersion === RECEIPT_VERSION

/** Whether the server keeps receipts for this invitation. Without them a lost answer could never be found again. */
export async function probeAnswerRecovery(invitationId: string, interviewId: string): Promise<boolean> {
  // The data is passed on undecoded and compared below. A failed request gives false just as a
  // mismatch does, so a caller can't tell the two apart.
  const result = await request(`${ANSWERS}/recovery/${encodeURIComponent(invitationId)}`, (data) => data, '', {
    headers: { 'Cache-Control': 'no-store' },
  })
  return (
    result.ok &&
    isObjectRecord(result.data) &&
    result.data.invitationId === invitationId &&
    result.data.interviewId === interviewId &&
    result.data.receiptVersion === RECEIPT_VERSION
  )
}

const invalidReceipt = (message: string): InterviewResult<never> => ({ ok: false, kind: 'invalid_receipt', message })

/** The request id makes the answer known: sent twice, it is still one answer. */
export async function submitInviteAnswer(
  answer: AnswerRequest & { text: string },
  capability: string | null,
): Promise<InterviewResult<AnswerReceipt>> {
  const { requestId, invitationId, interviewId, questionId, text } = answer
  const body = {
    clientRequestId: requestId,
    invitationId,
    interviewId,
    questionId,
    text,
    authorizationConfirmed: true,
    ...(capability && { capability }),
  }
  const message = '提交结果待核验'
  const result = await request(ANSWERS, (data) => validateAnswerReceipt(data, answer), message, post(body))
  // The message is replaced whatever the server said, while kind and status stay for the caller to
  // judge by.
  if (!result.ok) return { ...result, message }
  return result.data ? { ok: true, data: result.data } : invalidReceipt(message)
}

/** What became of an answer that was sent. */
export async function fetchAnswerReceipt(answer: AnswerRequest): Promise<InterviewResult<AnswerReceipt>> {
  // Each id is encoded before joining, so a slash inside an id can't add a path segment.
  const path = [answer.invitationId, answer.requestId].map(encodeURIComponent).join('/')
  const message = '暂时无法核验原回答，请稍后重试'
  const options = { headers: noCacheHeaders }
  const result = await request(
    `${ANSWERS}/requests/${path}`,
    (data) => validateAnswerReceipt(data, answer),
    message,
    options,
  )
  // A status of 500 or more is reported as a network failure whatever code came with it: 503
  // becomes network, 404 keeps its own kind. A failure without a status counts as 0 and keeps its
  // kind too.
  if (!result.ok) return { ...result, message, kind: (result.status ?? 0) >= 500 ? 'network' : result.kind }
  return result.data ? { ok: true, data: result.data } : invalidReceipt('原回答回执暂时无法确认')
}
