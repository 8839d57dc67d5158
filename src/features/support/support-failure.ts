/*
 * Sorts errors of support requests into five kinds with a text to show. `mapSupportError` adds the
 * HTTP status to what `explain` finds, and callers go by `kind` and `retryable` to repeat a
 * request or give it up.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import type { Failure, Result } from '@/lib/result'

export type SupportFailureKind = 'invalid' | 'not-found' | 'conflict' | 'forbidden' | 'unknown'
export type SupportResult<T> = Result<T, SupportFailureKind>

/** "unknown" may have arrived: send the same request again, with the same key. */
export function supportFailure(kind: SupportFailureKind, message: string): Failure<SupportFailureKind> {
  // Retryable follows from the kind alone, so the two can't disagree.
  return { ok: false, kind, message, retryable: kind === 'unknown' }
}

export const mapSupportError = (error: unknown, unknownMessage: string): Failure<SupportFailureKind> => ({
  ...explain(error, unknownMessage),
  status: failureFacts(error).status,
})

function explain(error: unknown, unknownMessage: string): Failure<SupportFailureKind> {
  // Comes first: while the outcome is open, no code may turn it into a refusal, or callers would
  // drop a request that may have arrived.
  if (isOutcomeUnknown(error)) return supportFailure('unknown', unknownMessage)
  const facts = failureFacts(error)
  // The server's own code goes before the client's, and case is ignored.
  const code = (facts.serverCode ?? facts.code ?? '').toLowerCase()
  if (code === 'ticket_not_found') return supportFailure('not-found', '工单不存在或已失效')
  if (code === 'ticket_idempotency_conflict') {
    return supportFailure('conflict', '提交标识已被其他工单使用，请回查我的工单')
  }
  if (code === 'permission_denied' || code === 'actor_mismatch') return supportFailure('forbidden', '你无权进行该操作')
  // Matches by pattern, such as `invalid_contact`, `contact_required` or `description_too_long`,
  // so new field names need no change here.
  if (/^invalid_|_required$|_too_long$/.test(code)) {
    return supportFailure('invalid', '提交内容不合法，请检查后重试')
  }
  return supportFailure('invalid', chineseTextOr(facts.message, '请求未被接受，可修改后重试'))
}
