import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import type { Failure } from '@/lib/result'
import { decodePointsShortfall, type PointsShortfall } from '../../billing/points-shortfall'

export interface StoryInboxFailure extends Failure<'unauthenticated' | 'conflict' | 'unknown'> {
  /** The server's own code, or the app's. */
  code?: string
  /** The server may have done what it was asked. Only such a write may be sent again, with the same key. */
  outcomeUnknown?: boolean
  /** How many points are missing. */
  billingRequired?: PointsShortfall
}

export type StoryInboxResult<T> = { ok: true; data: T } | StoryInboxFailure

const CHANGED_ELSEWHERE = { kind: 'conflict', message: '资料已在其他位置更新，请刷新后重试' } as const
const KNOWN_REFUSALS: Readonly<Record<string, Pick<StoryInboxFailure, 'kind' | 'message' | 'status'>>> = {
  creation_points_required: { kind: 'conflict', status: 422, message: '积分不足，请充值后继续' },
  insufficient_available: { kind: 'unknown', message: '可用积分不足，暂时无法生成封面' },
  version_conflict: CHANGED_ELSEWHERE,
  idempotency_conflict: CHANGED_ELSEWHERE,
  unauthenticated: { kind: 'unauthenticated', message: '请先登录后查看我的故事' },
  asset_not_found: { kind: 'unknown', message: '故事不可用或已不存在' },
}

/** Words that aren't Chinese are for engineers: the user reads the fallback instead. */
export function storyInboxFailure(error: unknown, fallback: string): StoryInboxFailure {
  const { serverCode, code: ownCode, status, message } = failureFacts(error)
  const code = [serverCode, ownCode].find((value) => typeof value === 'string') ?? ''
  const known = Object.hasOwn(KNOWN_REFUSALS, code) ? KNOWN_REFUSALS[code] : undefined
  if (!known) {
    return {
      ok: false,
      kind: 'unknown',
      message: chineseTextOr(message, fallback),
      ...(code && { code }),
      ...(typeof status === 'number' && { status }),
      ...(isWorthRetrying(error) && { outcomeUnknown: true }),
    }
  }
  const billingRequired = code === 'creation_points_required' ? decodePointsShortfall(error) : null
  return { ok: false, code, ...known, ...(billingRequired && { billingRequired }) }
}

export const unreadable = (message: string): StoryInboxFailure => ({
  ok: false,
  kind: 'unknown',
  code: 'decode',
  message,
})
