/*
 * Asks whether the viewer has wished for a story, and gives a result object for refusals and
 * failed requests too. `fetchMyWish` sends the trimmed id, then `decodeWishStatus` checks the
 * reply against the schema. An error goes to `wishErrorResult`, which looks its word up in a table
 * of refusals.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, filledTrimmed, wholeNumber } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { failureWordOf } from './engagement-calls'

const wishStatusSchema = v.object({
  releaseId: filledTrimmed,
  wished: v.boolean(),
  wishCount: wholeNumber,
})

/** Whether the viewer wants a story to become a drama, and how many do. */
export type WishStatus = v.InferOutput<typeof wishStatusSchema>

/**
 * A refusal that is recognised will not change by asking again, so `retryable` is true for
 * "unknown" alone.
 */
export interface WishFailure {
  ok: false
  kind: 'invalid' | 'forbidden' | 'not-found' | 'unknown'
  message: string
  retryable: boolean
}

export type WishResult = { ok: true; data: WishStatus } | WishFailure

/**
 * The first pattern that fits wins, so the order counts. The patterns are not anchored and fit a
 * part of a word too; they are in lower case and have no `i` flag.
 */
const REFUSALS: readonly (readonly [words: RegExp, kind: WishFailure['kind'], message: string])[] = [
  [/wish_closed_by_adaptation/, 'forbidden', '该故事已拍成剧，许愿入口已关闭'],
  [/access_token_required|forbidden|unauthorized/, 'forbidden', '请先登录后许愿'],
  [/release_not_found/, 'not-found', '作品不存在或已下架'],
  [/invalid|user_required/, 'invalid', '许愿请求不合法'],
]

export function wishErrorResult(error: unknown, fallback: string): WishFailure {
  const word = failureWordOf(error)
  // With no match the empty array leaves `kind` and `message` undefined, which leads to the
  // fallback below.
  const [, kind, message] = REFUSALS.find(([words]) => words.test(word)) ?? []
  return kind && message
    ? { ok: false, kind, message, retryable: false }
    : { ok: false, kind: 'unknown', message: fallback, retryable: true }
}

/**
 * A reply that breaks the schema confirms nothing, so it counts as an unknown outcome that may be
 * asked for again, not as "not wished".
 */
export function decodeWishStatus(value: unknown): WishResult {
  const data = decodeOrNull(wishStatusSchema, value)
  return data ? { ok: true, data } : { ok: false, kind: 'unknown', message: '许愿状态缺少服务端确认', retryable: true }
}

export async function fetchMyWish(releaseId: string, shareToken?: string | null): Promise<WishResult> {
  const id = releaseId.trim()
  if (!id) return { ok: false, kind: 'invalid', message: '作品标识不合法', retryable: false }
  try {
    const path = withQuery('/api/v1/wishes/me', { release_id: id, t: shareToken?.trim() })
    return decodeWishStatus((await getConsumerApiClient().request(path, { method: 'GET' })).data)
  } catch (error) {
    return wishErrorResult(error, '许愿状态加载结果未知，请重试')
  }
}
