/*
 * Starts, finds, reads and cancels photo jobs on the server and gives back results in place of
 * exceptions. `create` checks an order and uploads its photo, while the other calls share `ask`.
 * Both note who is signed in before they send and drop an answer that comes back under somebody
 * else. `failureOf` then decides whether a caller may order again or must look the job up by its
 * requestKey.
 */
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl, captureConsumerScope } from '@/api/service-runtime'
import { uploadInSession } from '@/api/uploads/send-in-session'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { isObjectRecord } from '@/lib/object-record'
import { whileSame } from '@/lib/while-same'
import * as v from 'valibot'
import {
  CONSENT_VERSION,
  decodeRedCarpetCapability,
  decodeRedCarpetJob,
  identifierText,
  MAX_PHOTO_BYTES,
  type RedCarpetCapability,
  type RedCarpetGenerationContext,
  type RedCarpetJob,
} from './red-carpet-records'

export const RED_CARPET_API_PATH = '/api/v1/premiere/red-carpet'

export interface RedCarpetFailure {
  ok: false
  /** `rejected`: nothing was started. `unknown`: look the job up instead of sending it again. */
  outcome: 'rejected' | 'unknown'
  status?: number
  code?: string
  message: string
}
export type RedCarpetResult<T> = { ok: true; data: T } | RedCarpetFailure

export interface RedCarpetOrder {
  requestKey: string
  photo: { filePath: string; sizeBytes: number }
  context?: RedCarpetGenerationContext
}

const FROM_A_TICKET = '请从有效票券进入红毯'
const DAILY_LIMIT = 'red_carpet_daily_limit'
const MESSAGES = new Map([
  ['red_carpet_disabled', '红毯 AI 正在升级中，请稍后再来'],
  [DAILY_LIMIT, '今天的红毯生成次数已用完，请明天再来'],
  ['red_carpet_job_in_progress', '已有红毯任务正在进行，请先确认原任务状态'],
  ['red_carpet_context_forbidden', FROM_A_TICKET],
  ['red_carpet_context_required', FROM_A_TICKET],
  ['red_carpet_invalid_image', '照片无法处理，请选择清晰的 JPG、PNG 或 WebP 照片'],
  ['red_carpet_image_too_large', '照片不能超过 8MB，请重新选择'],
  ['red_carpet_consent_required', '请先同意本次照片处理说明'],
  ['red_carpet_job_not_found', '未查询到本次任务，请稍后再次确认'],
])
const MESSAGES_BY_STATUS = new Map([
  [401, '请先登录后重试'],
  [403, '当前账号无权使用本次红毯任务'],
])

/**
 * Without arguments it gives `unknown` and the general message, for cases where nobody can tell
 * whether the server acted.
 */
function failureOf(status?: number, code?: string): RedCarpetFailure {
  // The limit comes with a 429, and yet it is a plain no.
  const isRefused = !isWorthRetrying({ status }) || code === DAILY_LIMIT
  // The code goes before the status: a 403 with red_carpet_context_forbidden speaks of the ticket,
  // a bare 403 of the account.
  const message = MESSAGES.get(code ?? '') ?? MESSAGES_BY_STATUS.get(status ?? 0)
  return {
    ok: false,
    outcome: isRefused ? 'rejected' : 'unknown',
    ...(status !== undefined && { status }),
    ...(code !== undefined && { code }),
    message: message ?? '任务结果暂无法确认，请查看状态，勿重复提交',
  }
}

/** Holds as long as the same person is signed in to the same service. */
const captureOwner = (): (() => boolean) =>
  whileSame(
    captureConsumerScope,
    () => getConsumerLoginIdentity()?.userId ?? false,
    getConsumerSession().captureSession().isCurrent,
  )

async function ask<T>(path: string, read: (data: unknown) => T, method = 'GET'): Promise<RedCarpetResult<T>> {
  try {
    // Taken before the request, so that it stands for the person who asked.
    const isCurrent = captureOwner()
    if (!isCurrent()) return failureOf()
    const { data } = await getConsumerApiClient().request(RED_CARPET_API_PATH + path, { method })
    // The person may have changed during the wait, so this is asked again before the data is read.
    return isCurrent() ? { ok: true, data: read(data) } : failureOf()
  } catch (error) {
    // An answer that `read` can't decode lands here too, not just a failed request.
    const { status, serverCode } = failureFacts(error)
    return failureOf(status, serverCode)
  }
}

/** The server may leave its own address out, but a download needs all of it. */
function readJob(value: unknown): RedCarpetJob {
  // Decoding comes first: after it a leading slash can only mean a path on the server itself,
  // never another host.
  const job = decodeRedCarpetJob(value)
  // A slash at the end of the base is cut, so "/a.svg" is joined with one slash and not two. Full
  // addresses stay as they are.
  const complete = <Picture extends { url: string }>(picture: Picture): Picture =>
    picture.url.startsWith('/') ? { ...picture, url: apiBaseUrl().replace(/\/$/, '') + picture.url } : picture
  return { ...job, look: job.look && complete(job.look), outputs: job.outputs.map(complete) }
}

/**
 * The key takes 8 to 128 letters, digits, underscores or hyphens. The context may be left out, but
 * if it is there both of its ids must be valid.
 */
const isOrder = ({ requestKey, photo, context }: RedCarpetOrder): boolean =>
  /^[\w-]{8,128}$/.test(requestKey) &&
  photo.filePath !== '' &&
  photo.sizeBytes <= MAX_PHOTO_BYTES &&
  (!context || (v.is(identifierText, context.premiereId) && v.is(identifierText, context.ticketId)))

async function create(order: RedCarpetOrder): Promise<RedCarpetResult<RedCarpetJob>> {
  // Nothing has been sent yet, so this is a certain `rejected` and a corrected order can follow.
  if (!isOrder(order)) return failureOf(422)
  const { requestKey, photo, context } = order
  try {
    const isCurrent = captureOwner()
    if (!isCurrent()) return failureOf()
    // The requestKey travels with the photo, which is what lets `lookup` find the job if the
    // answer gets lost.
    const { status, body } = await uploadInSession({
      path: `${RED_CARPET_API_PATH}/jobs`,
      filePath: photo.filePath,
      name: 'image',
      formData: {
        requestKey,
        consentVersion: CONSENT_VERSION,
        ...(context && { premiereId: context.premiereId, ticketId: context.ticketId }),
      },
    })
    // A new token was refused, too.
    if (!isCurrent() || status === 401) return failureOf()
    // A body that isn't JSON, such as an HTML error page, throws and ends in the catch as
    // `unknown`, without its status.
    const answer: unknown = JSON.parse(body)
    // JSON that is no object, such as null, leaves both fields undefined.
    const { data, error } = isObjectRecord(answer) ? answer : {}
    // `readJob` throws on a success without a valid job. The catch makes that `unknown`, since the
    // job may well exist.
    if (status >= 200 && status <= 299) return { ok: true, data: readJob(data) }
    // Only a text counts as a code; without one the message follows the status.
    const code = isObjectRecord(error) ? error.code : undefined
    return failureOf(status, typeof code === 'string' ? code : undefined)
  } catch {
    // The upload may have arrived before the error, so this must not say `rejected`.
    return failureOf()
  }
}

/**
 * Encoding keeps an id within its own path segment: "a/b" becomes "a%2Fb".
 */
const jobPath = (jobId: string): string => `/jobs/${encodeURIComponent(jobId)}`

/** Makes souvenir photos of a viewer. Never throws, and sends nothing twice. */
export const redCarpetClient = {
  capability: (): Promise<RedCarpetResult<RedCarpetCapability>> => ask('/capability', decodeRedCarpetCapability),
  /** Null when there is none. */
  current: () => ask('/jobs/current', (data) => (data === null ? null : readJob(data))),
  read: (jobId: string) => ask(jobPath(jobId), readJob),
  /** Finds the job whose answer was lost. */
  lookup: (requestKey: string) => ask(`/jobs/by-request/${encodeURIComponent(requestKey)}`, readJob),
  // Gives the job as it stands, which may still be running.
  cancel: (jobId: string) => ask(`${jobPath(jobId)}/cancel`, readJob, 'POST'),
  create,
}
export type RedCarpetClient = typeof redCarpetClient
