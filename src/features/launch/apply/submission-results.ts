/*
 * Sorts the ways an application can end and gives each refusal its kind and Chinese text. An error
 * is reduced to one code, looked up in a table, and otherwise told in its own words if these are
 * Chinese. Callers must keep refusals apart from the unknown outcome, which this lookup never
 * returns: it is for errors that leave no doubt.
 */
import { failureFacts } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'

export interface AcceptedApplication {
  readonly kind: 'success'
  readonly premiereId: string
  readonly submittedAt: string
}
/** There is no new premiere, and the application can be changed and sent again. */
export interface RefusedApplication {
  readonly kind: 'failed' | 'slot_full' | 'duplicate_active' | 'blocked_direct_publish'
  /** For its author. */
  readonly message: string
}
/** It may have arrived. Only asking again tells. */
export interface UnansweredApplication {
  readonly kind: 'unknown'
  readonly message: string
}
export type UnconfirmedApplication = RefusedApplication | UnansweredApplication
export type PremiereApplicationResult = AcceptedApplication | UnconfirmedApplication

export const UNANSWERED: UnansweredApplication = { kind: 'unknown', message: '结果未知，可回查' }

/**
 * No code stands in two rows, so their order doesn't matter. Two rows share the kind 'slot_full'
 * and differ only in what they tell the author.
 */
const REFUSALS: readonly (RefusedApplication & { codes: readonly string[] })[] = [
  {
    kind: 'failed',
    codes: ['model_provider_disabled', 'ceremony_billing_quote_unavailable'],
    message: '首映礼语音当前不可用，请稍后再试',
  },
  {
    kind: 'failed',
    codes: ['model_quote_stale', 'ceremony_billing_quote_invalid'],
    message: '积分报价已变化，请重新提交',
  },
  {
    kind: 'duplicate_active',
    codes: ['drama_premiere_active', 'duplicate_active'],
    message: '该视频已有进行中的首映礼，不可重复申请',
  },
  {
    kind: 'slot_full',
    codes: ['slot_disabled', 'slot_too_soon', 'cutoff_passed', 'slot_not_found'],
    message: '该档期已无法申请，请选择其他档期',
  },
  {
    kind: 'slot_full',
    codes: ['slot_full', 'claim_conflict'],
    message: '档期并发占档失败，请选择其他档期',
  },
  {
    kind: 'blocked_direct_publish',
    codes: ['release_mode_locked', 'direct_publish_mutex', 'publish_scheduled'],
    message: '作品已选其他发布方式，请刷新查看',
  },
]

/** The server's own code says most. */
export function failureCodeOf(error: unknown): string {
  // An empty serverCode would still win, since ?? passes over only null and undefined.
  const { serverCode, code, message } = failureFacts(error)
  return serverCode ?? code ?? message ?? ''
}

/** Why nothing came of an application that surely didn't arrive, or was refused. */
export function refusedApplication(error: unknown): RefusedApplication {
  const code = failureCodeOf(error)
  const known = REFUSALS.find(({ codes }) => codes.includes(code))
  // Builds a new object so that the codes stay out of the result.
  if (known) return { kind: known.kind, message: known.message }
  // A server text like "文案未通过审核" is kept, while "sign in" gives way to the network message.
  return { kind: 'failed', message: chineseTextOr(error instanceof Error && error.message, '网络异常，请稍后重试') }
}
