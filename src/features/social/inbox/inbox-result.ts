import { failureFacts } from '@/api/api-client-error'

export interface InboxFailure {
  ok: false
  kind: 'invalid' | 'forbidden' | 'not-found' | 'conflict' | 'unknown'
  /** For an answer that was refused here it is a code: show it with `chineseTextOr`. */
  message: string
  /** Nobody knows whether the server has done it. */
  retryable: boolean
}
export type InboxResult<T> = { ok: true; data: T } | InboxFailure

export const inboxFailure = (kind: InboxFailure['kind'], message: string, retryable = false): InboxFailure => ({
  ok: false,
  kind,
  message,
  retryable,
})

type Meaning = readonly [InboxFailure['kind'], string]

/** Tells errors as failures, by the server's codes. A write without a plain refusal may have happened. */
export const createErrorMap =
  (meanings: ReadonlyMap<string, Meaning>, invalidText: string) =>
  (error: unknown, fallback: string): InboxFailure => {
    const { serverCode, code } = failureFacts(error)
    const names = [serverCode, code].filter((name) => typeof name === 'string')
    const known = names.find(Boolean)?.toLowerCase() ?? ''
    const meaning = meanings.get(known)
    if (meaning) return inboxFailure(...meaning)
    return known.startsWith('invalid_') ? inboxFailure('invalid', invalidText) : inboxFailure('unknown', fallback, true)
  }

const MEANINGS = new Map<string, Meaning>([
  ['blocked', ['forbidden', '拉黑期间不能互发私信']],
  ['profile_not_found', ['not-found', '用户不存在']],
  ['dm_forbidden', ['forbidden', '对方的隐私设置暂不允许你发送私信']],
  ['not_conversation_member', ['forbidden', '你无权访问该会话']],
  ['permission_denied', ['forbidden', '你无权访问该会话']],
  ['conversation_not_found', ['not-found', '会话不存在或已失效']],
  ['message_idempotency_conflict', ['conflict', '发送标识已被其他内容使用，请回查消息']],
  ['client_message_id_required', ['invalid', '消息请求不合法']],
  // Of an invitation to watch together: trying again is of no use.
  ...['party_not_found', 'party_expired', 'capability_expired'].map(
    (code) => [code, ['not-found', '共看房间或邀请已失效']] as const,
  ),
])
export const mapInboxError = createErrorMap(MEANINGS, '消息请求不合法')
