import { failureFacts, isRefusal } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'

export interface InboxFailure {
  ok: false
  kind: 'invalid' | 'forbidden' | 'not-found' | 'conflict' | 'unknown'
  /** For an answer that was refused here it is a code: show it with `chineseTextOr`. */
  message: string
  /** Nobody knows whether the server has done it. */
  retryable: boolean
  /** What the server answered. */
  status?: number
}
export type InboxResult<T> = { ok: true; data: T } | InboxFailure

export const inboxFailure = (kind: InboxFailure['kind'], message: string, retryable = false): InboxFailure => ({
  ok: false,
  kind,
  message,
  retryable,
})

type Meaning = readonly [InboxFailure['kind'], string]

const REFUSED = '请求未被接受，可修改后重试'

/** Tells errors as failures. The server's codes give the words for those that they know. */
export const createErrorMap =
  (meanings: ReadonlyMap<string, Meaning>, invalidText: string) =>
  (error: unknown, fallback: string): InboxFailure => {
    if (!isRefusal(error)) return inboxFailure('unknown', fallback, true)
    const { serverCode, code = '', message, status } = failureFacts(error)
    const known = (serverCode ?? code).toLowerCase()
    const [kind, text] = meanings.get(known) ?? [
      'invalid' as const,
      known.startsWith('invalid_') ? invalidText : chineseTextOr(message, REFUSED),
    ]
    return { ...inboxFailure(kind, text), status }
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
