/*
 * Sends a viewer's like or favourite to the server and turns the outcome into a result object, so
 * callers branch on `ok` and needn't catch. Both setters check the id before they send anything,
 * share one POST helper and take success from the fields in the reply, not from the mere lack of
 * an error. A failed favourite also carries a kind and a retry hint, while a failed like has just
 * a message. The error mapping at the end is exported with a label, so that it can word failures
 * for other collections too.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'

export type CollectionFailureKind = 'forbidden' | 'invalid' | 'unknown'

export interface CollectionFailure {
  ok: false
  kind: CollectionFailureKind
  message: string
  retryable: boolean
  /** What the server answered. */
  status?: number
}

export interface FavoriteRequest {
  releaseId: string
  enabled: boolean
  /** Comes with a shared link. */
  token?: string | null
  /** A preview with sample data never writes. */
  visualSeed?: boolean
}

/** "enabled" or "disabled" as the server says; anything else confirms nothing. */
export interface EngagementReceipt {
  interactionId: string
  state: string
}

export type LikeResult = ({ ok: true } & EngagementReceipt) | { ok: false; message: string }
export type FavoriteResult =
  | { ok: true; data: EngagementReceipt & { releaseId: string; serverConfirmed: true } }
  | CollectionFailure

async function post(path: string, body: object): Promise<Record<string, unknown>> {
  const { data } = await getConsumerApiClient().request(path, { method: 'POST', body: JSON.stringify(body) })
  // A reply that isn't an object becomes an empty record, so the setters find their fields
  // unfilled and report a missing confirmation.
  return isObjectRecord(data) ? data : {}
}

export async function setLike(releaseId: string, enabled: boolean): Promise<LikeResult> {
  const id = releaseId.trim()
  if (!id) return { ok: false, message: '作品标识无效' }
  try {
    const reply = await post('/api/v1/likes', { releaseId: id, enabled })
    const interactionId = trimmedOr(reply.interactionId)
    const state = trimmedOr(reply.state)
    return interactionId && state
      ? { ok: true, interactionId, state }
      : { ok: false, message: '点赞结果缺少服务端确认' }
  } catch {
    // The request may have reached the server before it failed, so the message says the outcome is
    // unknown, not that the like was refused.
    return { ok: false, message: '点赞结果未知，请刷新后重试' }
  }
}

export async function setFavorite({ releaseId, enabled, token, visualSeed }: FavoriteRequest): Promise<FavoriteResult> {
  // This comes before the id check and the request, so a preview gets the same refusal whatever id
  // it holds.
  if (visualSeed) return refusal('forbidden', 'visualSeed 仅用于只读画布，不能修改收藏')
  const id = releaseId.trim()
  if (!id) return refusal('invalid', '资源标识不合法')
  try {
    const reply = await post(withQuery('/api/v1/favorites', { t: token?.trim() }), { releaseId: id, enabled })
    const receipt = {
      interactionId: trimmedOr(reply.interactionId),
      releaseId: trimmedOr(reply.releaseId),
      state: trimmedOr(reply.state),
    }
    // This asks that a release id came back, not that it equals the one sent; writeEngagement
    // makes that comparison.
    if (!receipt.interactionId || !receipt.releaseId || !receipt.state) {
      return { ok: false, kind: 'unknown', message: '收藏结果缺少服务端确认', retryable: true }
    }
    return { ok: true, data: { ...receipt, serverConfirmed: true } }
  } catch (error) {
    return collectionErrorResult(error, '收藏修改结果未知，请回查')
  }
}

/**
 * For failures that the same call would meet again, hence not retryable.
 */
const refusal = (kind: CollectionFailureKind, message: string): CollectionFailure => ({
  ok: false,
  kind,
  message,
  retryable: false,
})

/** The server's word for a failure, in small letters. */
export function failureWordOf(error: unknown): string {
  if (!isObjectRecord(error)) return ''
  return (trimmedOr(error.serverCode) || trimmedOr(error.code)).toLowerCase()
}

export function collectionErrorResult(error: unknown, fallback: string, label = '收藏'): CollectionFailure {
  const word = failureWordOf(error)
  const { status } = failureFacts(error)
  // Order matters where a word fits both tests: "INVALID_PERMISSION" is lowered to
  // "invalid_permission" and ends as forbidden, not invalid.
  if (/permission|forbidden|unauthorized/.test(word))
    return { ...refusal('forbidden', `请先登录后查看${label}`), status }
  if (word.includes('invalid')) return { ...refusal('invalid', `${label}请求不合法`), status }
  // An error without a known word lands here and may be retried; the status is passed along but
  // doesn't choose the kind.
  return { ok: false, kind: 'unknown', message: fallback, retryable: true, status }
}
