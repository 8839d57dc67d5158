import type { Failure } from '@/lib/result'

export type AccountFailureKind =
  | 'empty_phone'
  | 'invalid_phone'
  | 'empty_code'
  | 'empty_password'
  | 'weak_password'
  | 'password_mismatch'
  /** Codes are asked for too often. */
  | 'cooldown'
  | 'daily_limit'
  /** No session came back, or a token or challenge that is needed is missing. */
  | 'missing_token'
  | 'invalid_credentials'
  /** The code can't be used: expired, spent, or made for something else. */
  | 'code_failure'
  | 'phone_taken'
  | 'phone_not_registered'
  | 'locked'
  | 'network'
  /** Anything else; shown above the form. */
  | 'form_failure'

export interface AccountFailure extends Failure<AccountFailureKind> {
  retryAfterSeconds?: number
}

export type AccountResult<T = undefined> = { ok: true; data: T } | AccountFailure

export function accountFailure(kind: AccountFailureKind, message: string, retryAfterSeconds?: number): AccountFailure {
  return { ok: false, kind, message, ...(retryAfterSeconds && { retryAfterSeconds }) }
}
