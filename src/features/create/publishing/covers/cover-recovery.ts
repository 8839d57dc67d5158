import * as v from 'valibot'
import { apiErrorCodeOf, failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { decode, textIfGiven } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { showModal } from '@/platform/messages'
import { COVER_QUOTE_TIMEOUT_MS } from './cover-failures'
import {
  clearCoverPending,
  dropCoverPending,
  readCoverPending,
  retryableCoverRequest,
  type CoverPendingScope,
  type RetryableCoverRequest,
} from './cover-pending'
import { mapCoverGenerationFailure } from './map-cover-generation-failure'
import { workPath } from './work-cover'

export interface CoverRecoveryResult {
  /** "none": nothing was open. "not_found": the server never had the request. */
  state: 'none' | 'failed' | 'succeeded' | 'processing' | 'not_found' | 'unknown'
  message: string
  /** The request can be sent again as it was. */
  canRetry: boolean
  /** The creator doesn't want that. */
  cancelled?: boolean
  /** The server won't take it again; the message says why. */
  refused?: boolean
}

const result = (state: CoverRecoveryResult['state'], message = '', canRetry = false): CoverRecoveryResult => {
  return { state, message, canRetry }
}
const RETRYABLE = '暂未查到原请求，可使用原请求编号重试，不会新建一笔生成请求'
const UNREPEATABLE = '原请求参数不完整，请复制问题信息反馈核对'

const succeeded = () => result('succeeded', '原请求已完成，正在读取封面结果')
export const coverCheckUnknown = () => result('unknown', '暂时无法核对原请求，请稍后查看')

const statusSchema = v.object({
  requestKey: v.string(),
  state: v.picklist(['failed', 'succeeded', 'processing', 'not_found']),
})
const candidateSchema = v.object({ candidateMediaId: textIfGiven, mediaId: textIfGiven })

/** Tells whether the one who asked for the cover is still signed in, and since then. */
function captureOwner({ accountId }: CoverPendingScope): () => boolean {
  const account = getAccountState()
  const generation = account.getSessionGeneration()
  return () =>
    Boolean(accountId) && account.getAccountId() === accountId && account.getSessionGeneration() === generation
}

/** Asks the server what became of an open generation. A known end closes it. Never rejects. */
export async function checkCoverPending(scope: CoverPendingScope, timeoutMs?: number): Promise<CoverRecoveryResult> {
  const isOwn = captureOwner(scope)
  if (!isOwn()) return coverCheckUnknown()
  try {
    const pending = readCoverPending(scope)
    if (!pending) return result('none')
    const { idempotencyKey } = pending
    const path = withQuery(`${workPath(scope)}/cover-generation-status`, { requestKey: idempotencyKey })
    const { state, requestKey } = decode(statusSchema, (await getConsumerApiClient().request(path, { timeoutMs })).data)
    const isSame = requestKey === idempotencyKey && readCoverPending(scope)?.idempotencyKey === idempotencyKey
    if (!isOwn() || !isSame) return coverCheckUnknown()
    if (state === 'processing') return result(state, '原请求仍在处理中，请稍后查看')
    if (state === 'not_found') {
      const canRetry = retryableCoverRequest(scope, pending) !== null
      return result(state, canRetry ? RETRYABLE : UNREPEATABLE, canRetry)
    }
    clearCoverPending(scope, idempotencyKey)
    if (state === 'succeeded') return succeeded()
    return result(state, '服务端确认本次未交付封面，可重新生成；费用状态请查看积分明细')
  } catch {
    return coverCheckUnknown()
  }
}

const running = new Set<string>()

/**
 * Checks, and offers to send a request that never arrived once more, under its own key and price. One at a time for each
 * work; never rejects.
 */
export async function retryCoverPending(
  scope: CoverPendingScope,
  isCurrent: () => boolean = () => true,
): Promise<CoverRecoveryResult> {
  const key = [scope.accountId, scope.realm, scope.assetId].join(':')
  if (running.has(key)) return result('processing', '正在核对原请求，请稍候')
  running.add(key)
  const isOwn = captureOwner(scope)
  try {
    return await offerRetry(scope, () => isCurrent() && isOwn())
  } catch {
    return coverCheckUnknown()
  } finally {
    running.delete(key)
  }
}

async function offerRetry(scope: CoverPendingScope, isLive: () => boolean): Promise<CoverRecoveryResult> {
  if (!isLive()) return coverCheckUnknown()
  const first = await checkCoverPending(scope)
  if (!isLive() || !first.canRetry) return first
  const pending = readCoverPending(scope)
  const request = pending && retryableCoverRequest(scope, pending)
  if (!request) return coverCheckUnknown()
  const answer = await showModal({
    title: '重试原请求',
    content: '将沿用原请求编号及已确认的计费参数重试。若服务端已开始处理，会读取原结果，不再启动新的生成。',
    confirmText: '确认重试',
  })
  if (answer !== 'confirmed') return { ...first, cancelled: true }
  if (!isLive()) return coverCheckUnknown()
  // The dialog may have been open for long.
  const second = await checkCoverPending(scope)
  const isSame = readCoverPending(scope)?.idempotencyKey === pending.idempotencyKey
  if (!isLive() || !second.canRetry || !isSame) return second
  return sendAgain(scope, pending.idempotencyKey, request, isLive)
}

async function sendAgain(
  scope: CoverPendingScope,
  idempotencyKey: string,
  request: RetryableCoverRequest,
  isLive: () => boolean,
): Promise<CoverRecoveryResult> {
  const call = request.kind === 'story' ? 'story-info/cover-candidates:generate' : 'cover:generate'
  try {
    const reply = await getConsumerApiClient().request(`${workPath(scope)}/${call}`, {
      method: 'POST',
      headers: retryHeaders(idempotencyKey, request),
      timeoutMs: COVER_QUOTE_TIMEOUT_MS,
    })
    const { candidateMediaId, mediaId = '' } = decode(candidateSchema, reply.data)
    if (!isLive() || !(candidateMediaId ?? mediaId).trim()) return coverCheckUnknown()
    clearCoverPending(scope, idempotencyKey)
    return succeeded()
  } catch (error) {
    const checked = isLive() ? await checkCoverPending(scope) : coverCheckUnknown()
    return checked.canRetry ? (refusalOf(error) ?? checked) : checked
  }
}

function retryHeaders(idempotencyKey: string, request: RetryableCoverRequest): Record<string, string> {
  const headers = { ...request.billingHeaders, 'Idempotency-Key': idempotencyKey, 'X-Cover-Recovery': 'true' }
  if (request.kind === 'legacy') return headers
  const { revision, sourceVersion } = request
  return {
    ...headers,
    'X-Story-Info-Revision': String(revision),
    ...(sourceVersion && { 'X-Story-Source-Version': sourceVersion }),
  }
}

/** A price that has run out, or details that have changed since, are refused each time: such a request is past repeating. */
function refusalOf(error: unknown): CoverRecoveryResult | null {
  if (!apiErrorCodeOf(error)) return null
  const { serverCode, status } = failureFacts(error)
  const { message, outcomeUnknown } = mapCoverGenerationFailure({ code: serverCode, status })
  return outcomeUnknown ? null : { ...result('not_found', message), refused: true }
}

/**
 * Every action of an editor asks this first. A request that never arrived, or a note that can't be read, holds up only
 * another cover by AI (`forCover`), which offers to send it again. When that can't be done, the note is dropped, and the
 * next tap starts anew.
 */
export async function settlePendingCover(
  scope: CoverPendingScope,
  { forCover, isCurrent }: { forCover: boolean; isCurrent: () => boolean },
): Promise<{ mayGoOn: boolean; recovery: CoverRecoveryResult }> {
  const isOwn = captureOwner(scope)
  const isLive = (): boolean => isOwn() && isCurrent()
  if (!isLive()) return { mayGoOn: false, recovery: coverCheckUnknown() }
  const recovery = isReadable(scope)
    ? await (forCover ? retryCoverPending(scope, isCurrent) : checkCoverPending(scope))
    : result('not_found', UNREPEATABLE)
  if (!isLive()) return { mayGoOn: false, recovery }
  const isLost = recovery.state === 'not_found'
  if (forCover && isLost && !recovery.canRetry) tryToDrop(scope)
  return { mayGoOn: recovery.state === 'none' || (isLost && !forCover), recovery }
}

/** Storage that can't be read may refuse this as well. */
function tryToDrop(scope: CoverPendingScope): void {
  try {
    dropCoverPending(scope)
  } catch {
    // The next tap finds the note again, and says so again.
  }
}

function isReadable(scope: CoverPendingScope): boolean {
  try {
    readCoverPending(scope)
    return true
  } catch {
    return false
  }
}
