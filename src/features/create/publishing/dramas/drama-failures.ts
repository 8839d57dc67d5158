import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'

export interface DramaFailure {
  ok: false
  /** "conflict": it has changed elsewhere, or how far it has come rules the request out. */
  kind: 'conflict' | 'unknown' | 'blocked_by_env'
  message: string
  /** It may have taken effect: read the drama again, and don't send it again. */
  outcomeUnknown?: true
  status?: number
}

export type DramaResult<T> = { ok: true; data: T } | DramaFailure

/** Words of a server code, and what they mean. The first row that fits decides. */
type Refusals = readonly (readonly [words: readonly string[], kind: DramaFailure['kind'], message: string])[]

export const PREVIEW_CLIP_MISSING = '请先在创作者工作台上传并绑定首页切片，再正式发布'

const OF_ANY_REQUEST: Refusals = [
  [['submission_open'], 'conflict', '作品正在审核中，暂不可修改'],
  [['already_approved'], 'conflict', '视频已审核通过，不可再修改'],
  [['conflict'], 'conflict', '作品已在其他位置更新，请刷新后重试'],
]

const OF_A_SUBMISSION: Refusals = [
  [['submission_open'], 'conflict', '已有审核中的提交，请等待结果后再提审'],
  [['already_approved'], 'conflict', '视频已审核通过，无需重复提审'],
  [['drama_profile_incomplete'], 'unknown', '请先完善视频名与简介后再提审'],
  [['episode_required'], 'unknown', '至少需要一个已就绪的分集才能提审'],
  [['media_not_ready', 'video_delivery_not_ready'], 'unknown', '分集视频仍在处理中，请稍后重试'],
  [['ai_declaration'], 'unknown', 'AI 使用声明未通过校验，请刷新后重试'],
]

const OF_A_PUBLICATION: Refusals = [
  [['home_preview_binding_required', 'home_preview_missing'], 'unknown', PREVIEW_CLIP_MISSING],
  [['premiere_flow_active'], 'conflict', '已进入首映礼流程，不能再正式发布'],
  [['release_mode_locked'], 'conflict', '已设置发布方式，不能再正式发布'],
  [['drama_not_eligible'], 'unknown', '视频尚未审核通过，不能正式发布'],
  [['invalid_publish_at'], 'unknown', '上架时间无效，请重新选择'],
]

function findRefusal(error: unknown, refusals: Refusals): DramaFailure | undefined {
  const { serverCode, code = '' } = failureFacts(error)
  const text = (serverCode || code).toLowerCase()
  const row = refusals.find(([words]) => words.some((word) => text.includes(word)))
  return row && { ok: false, kind: row[1], message: row[2] }
}

export const mapDramaFailure = (error: unknown, fallback: string): DramaFailure =>
  findRefusal(error, OF_ANY_REQUEST) ?? { ok: false, kind: 'blocked_by_env', message: fallback }

/** For a request that changes something, which may have happened although nobody heard of it. */
export function mapDramaWriteOutcome(error: unknown, fallback: string): DramaFailure {
  const refusal = findRefusal(error, OF_ANY_REQUEST)
  return refusal ?? (isOutcomeUnknown(error) ? UNCONFIRMED : { ok: false, kind: 'blocked_by_env', message: fallback })
}

export const UNCONFIRMED: DramaFailure = {
  ok: false,
  kind: 'unknown',
  outcomeUnknown: true,
  message: '操作结果暂未确认，请刷新后核对',
}

export const mapSubmissionFailure = (error: unknown): DramaFailure =>
  findRefusal(error, OF_A_SUBMISSION) ?? mapDramaWriteOutcome(error, '提交结果未知，请稍后查询')

/** `mayBePublished`: the failed request was the one that publishes. */
export function mapDirectPublishError(error: unknown, mayBePublished: boolean): DramaFailure {
  const refusal = findRefusal(error, OF_A_PUBLICATION)
  if (refusal) return refusal
  const failure = mapDramaFailure(error, '正式发布失败，请稍后重试')
  return mayBePublished && isOutcomeUnknown(error) ? { ...failure, outcomeUnknown: true } : failure
}

export const refuse = (message: string): DramaFailure => ({ ok: false, kind: 'unknown', message })
