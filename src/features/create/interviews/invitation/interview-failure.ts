import { failureFacts } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import { isObjectRecord } from '@/lib/object-record'
import type { Failure } from '@/lib/result'

/** The kind is the server's own code, or the app's. */
export type InterviewResult<T> = { ok: true; data: T } | Failure<string>

export type ClosedKind = 'expired' | 'revoked' | 'exhausted' | 'account_mismatch'

const DECISIONS: Readonly<Record<string, ClosedKind>> = {
  capability_expired: 'expired',
  capability_revoked: 'revoked',
  interview_revoked: 'revoked',
  capability_exhausted: 'exhausted',
  capability_target_mismatch: 'account_mismatch',
}

export const CLOSED_TEXTS: Readonly<Record<ClosedKind, string>> = {
  expired: '邀请已过期',
  revoked: '邀请已撤销',
  exhausted: '邀请已使用',
  account_mismatch: '账号不匹配',
}

/** How an invitation was closed, when that is what the server's code says. */
export const capabilityDecisionKind = (serverCode: string | undefined): ClosedKind | undefined =>
  serverCode !== undefined && Object.hasOwn(DECISIONS, serverCode) ? DECISIONS[serverCode] : undefined

export function interviewErrorCode(error: unknown): string | undefined {
  const { serverCode, code } = failureFacts(error)
  return [serverCode, code].find((value): value is string => typeof value === 'string' && value !== '')
}

export function interviewErrorStatus(error: unknown): number | undefined {
  const status = isObjectRecord(error) ? error.status : undefined
  return typeof status === 'number' ? status : undefined
}

/** Invited people read these messages: a text that isn't Chinese gives way to the fallback. */
export function interviewFailure(error: unknown, fallback: string): Failure<string> {
  const kind = interviewErrorCode(error) ?? 'network'
  const status = interviewErrorStatus(error)
  const message = isObjectRecord(error) ? error.message : undefined
  return {
    ok: false,
    kind,
    message: chineseTextOr(message, fallback),
    ...(status !== undefined && { status }),
  }
}

const UNAVAILABLE_KINDS = new Set([
  'unauthorized',
  'forbidden',
  'interview_not_found',
  'ownership_required',
  'authorization_required',
  'interview_revoked',
  'interview_closed',
  'subject_mismatch',
])

/** The interview can't be used any more, by this user at least. */
export const isInterviewUnavailable = (kind: string | undefined, status: number | undefined): boolean =>
  status === 401 || status === 403 || status === 404 || UNAVAILABLE_KINDS.has(kind ?? '')
