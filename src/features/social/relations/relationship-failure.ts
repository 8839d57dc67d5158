import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'

export type RelationshipFailureKind =
  | 'invalid'
  | 'self'
  | 'blocked'
  | 'privacy'
  | 'expired'
  | 'replayed'
  | 'duplicate'
  /** The other one was faster than the withdrawal. */
  | 'already-accepted'
  /** The server may have done it; nobody has said so. */
  | 'unknown'

export interface RelationshipFailure {
  ok: false
  kind: RelationshipFailureKind
  /** For a reply that confirms nothing this is a code: show it with `chineseTextOr`. */
  message: string
  retryable: boolean
}

export type RelationshipResult<Data> = { ok: true; data: Data } | RelationshipFailure

export const relationshipFailure = (kind: RelationshipFailureKind, message: string): RelationshipFailure => ({
  ok: false,
  kind,
  message,
  retryable: kind === 'unknown',
})

const MEANINGS = new Map<string, readonly [RelationshipFailureKind, string]>([
  ['friend_request_not_found', ['invalid', '好友申请不存在或已失效']],
  ['public_user_id_not_found', ['invalid', '未找到对应的Tavlo号']],
  ['self_friend_forbidden', ['self', '不能对自己执行此关系操作']],
  ['self_follow_forbidden', ['self', '不能对自己执行此关系操作']],
  ['blocked', ['blocked', '该关系操作受拉黑限制']],
  ['permission_denied', ['privacy', '对方的隐私设置不允许此操作']],
  ['capability_expired', ['expired', '二维码已过期']],
  ['capability_exhausted', ['replayed', '二维码已被使用，请重新获取']],
  ['capability_revoked', ['invalid', '二维码已失效']],
  ['capability_invalid', ['invalid', '二维码无效']],
  ['invalid_scan', ['invalid', '二维码无效']],
  ['invalid_state', ['duplicate', '该好友申请已经处理']],
])

/** What the server, or else the client, calls an error. */
export function socialErrorCode(error: unknown): string {
  const { serverCode, code } = failureFacts(error)
  const known = serverCode || code
  return typeof known === 'string' ? known.toLowerCase() : ''
}

const REFUSED = '操作未被接受，请稍后再试'

/** The server's codes give the words for those that they know. */
export function mapRelationshipError(error: unknown, fallback: string): RelationshipFailure {
  if (isWorthRetrying(error)) return relationshipFailure('unknown', fallback)
  const { message } = failureFacts(error)
  const meaning = MEANINGS.get(socialErrorCode(error)) ?? (['invalid', chineseTextOr(message, REFUSED)] as const)
  return relationshipFailure(...meaning)
}
