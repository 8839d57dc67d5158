/*
 * Gives the closure calls one shape for failure and picks the words that people read.
 * mapClosureFailure sorts an error by its server code into reauth, forbidden or rejected, while
 * callers make the other kinds themselves with closureFailure.
 */
import { failureFacts } from '@/api/api-client-error'
import type { Failure } from '@/lib/result'
import type { AccountClosure } from './account-closure'

export type ClosureFailureKind = 'invalid' | 'reauth' | 'forbidden' | 'rejected' | 'local_cleanup'

export interface ClosureFailure extends Failure<ClosureFailureKind> {
  /** What stands although the phone couldn't be tidied up. */
  closure?: AccountClosure
  /**
   * Set when a new code was asked for too soon and the wait is known; a wait of 0 is left out.
   */
  retryAfterSeconds?: number
}

export type ClosureResult<T> = { ok: true; data: T } | ClosureFailure

export const closureFailure = (kind: ClosureFailureKind, message: string, retryable = true): ClosureFailure => ({
  ok: false,
  kind,
  message,
  retryable,
})

const CODE_EXPIRED = '验证码已失效，请重新获取'
const COMMERCE = '存在待处理的商业数据，注销暂被阻止'
const UNUSUAL = '注销状态异常，请刷新后重试'

const MESSAGES = new Map([
  ['account_closure_policy_unavailable', '注销服务暂未开放，请稍后再试'],
  ['closure_challenge_invalid', CODE_EXPIRED],
  ['challenge_expired', CODE_EXPIRED],
  ['challenge_consumed', CODE_EXPIRED],
  ['invalid_code', '验证码不正确，请重新输入'],
  ['closure_verification_required', '请先验证绑定手机号'],
  ['unsafe_business_hold', '存在未完成的资金或交易事项，暂无法注销账号'],
  ['recovery_challenge_failed', '取消注销验证未通过，请重试'],
  ['cancel_not_allowed', '当前状态不支持取消注销'],
  ['commercial_hold', COMMERCE],
  ['commercial_commands_blocked', COMMERCE],
  ['closure_not_found', '未找到注销申请'],
  ['invalid_closure_transition', UNUSUAL],
  ['invalid_closure_policy', UNUSUAL],
  ['user_required', '请先登录'],
])

/**
 * A known code wins over the error's own message. That message is trimmed, and the fallback steps
 * in if nothing is left.
 */
export const closureErrorMessage = (code: string, message: string, fallback: string): string =>
  MESSAGES.get(code) ?? (message.trim() || fallback)

export function mapClosureFailure(error: unknown, fallback: string): ClosureFailure {
  const serverCode = failureFacts(error).serverCode ?? ''
  const code = serverCode.toLowerCase()
  if (code === 'recent_auth_failed') return closureFailure('reauth', '请重新登录后再提交注销申请', false)
  // Matches anywhere in the code, so no_permission_here counts too. Trying again without signing
  // in wouldn't help, so this case and the one above are not retryable, unlike the rejected ones
  // below.
  if (/permission|forbidden|unauthorized/.test(code)) return closureFailure('forbidden', '请先登录后操作', false)
  const message = error instanceof Error ? error.message : ''
  return closureFailure('rejected', closureErrorMessage(serverCode, message, fallback))
}
