/*
 * Asks the server to clear the viewer's history and turns the reply or the error into a result, so
 * that callers look at `ok` instead of catching. The wish is checked before anything is sent. A
 * reply that can't be read counts as unknown rather than refused, because the server may have
 * cleared the history already.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { firstText } from '@/features/consume/content/cursor-page'
import { collectionErrorResult, type CollectionFailure } from '@/features/consume/content/engagement-calls'
import { nonNegativeSafeIntOrNull } from '@/features/consume/content/public-counts'
import { isObjectRecord } from '@/lib/object-record'

export interface ClearedHistory {
  receiptId: string
  deletedCount: number
  /** The server had done it before, under the same key. */
  deduplicated: boolean
}

const SHORTEST_KEY = 8

/** Forgets all that the viewer has watched and read. */
export async function clearHistory(wish: {
  reason: string
  idempotencyKey: string
}): Promise<{ ok: true; data: ClearedHistory } | CollectionFailure> {
  const [reason, idempotencyKey] = [wish.reason.trim(), wish.idempotencyKey.trim()]
  // Both are measured after trimming: ' 1234567 ' has seven characters left and is turned away.
  if (!reason || idempotencyKey.length < SHORTEST_KEY) {
    return { ok: false, kind: 'invalid', message: '清空历史请求缺少原因或幂等键', retryable: false }
  }
  try {
    const body = JSON.stringify({ reason, idempotencyKey })
    const { data } = await getConsumerApiClient().request('/api/v1/history/clear', { method: 'POST', body })
    const reply = isObjectRecord(data) ? data : {}
    const receiptId = firstText(reply.receiptId)
    const deletedCount = nonNegativeSafeIntOrNull(reply.deletedCount)
    // Zero deleted records is a good answer, hence the comparison with null instead of a test for
    // falsehood.
    if (!receiptId || deletedCount === null) {
      return { ok: false, kind: 'unknown', message: '清空历史回执无效', retryable: true }
    }
    return { ok: true, data: { receiptId, deletedCount, deduplicated: reply.deduplicated === true } }
  } catch (error) {
    return collectionErrorResult(error, '历史加载结果未知，请重试', '历史')
  }
}
