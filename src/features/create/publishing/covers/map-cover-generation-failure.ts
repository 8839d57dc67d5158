/*
 * Turns the code and status of a failed generation into a message, a next action and the answer to
 * whether a cover may still come. An ordered table is searched for the first fitting row; what no
 * row settles is either a plain refusal or left open through coverFailureCopy. Recovery relies on
 * outcomeUnknown: when it is false after a refused retry, the request is given up.
 */
import { isRefusal } from '@/api/api-client-error'
import {
  AUTH_REQUIRED_CODES,
  COVER_CONFLICT_CODES,
  COVER_INPUT_INVALID_CODES,
  COVER_PROVIDER_BUSY_CODES,
  COVER_PROVIDER_UNAVAILABLE_CODES,
  COVER_QUOTE_STALE_CODES,
  COVER_QUOTE_UNAVAILABLE_MESSAGE,
  coverFailureCopy,
  COVER_INSUFFICIENT_POINTS_CODES,
  COVER_WORK_CHANGED_MESSAGE,
  type CoverGenerationFailure,
} from './cover-failures'

interface FailedGeneration {
  code?: string
  status?: number
  /** "quote" when not even the price was told. */
  phase?: string
  /** "review" on pages where one looks for the cover instead of asking again. */
  generationRecovery?: string
}

/**
 * Codes, beginning and statuses are alternatives: one match is enough. A broad status in an early
 * row therefore hides the codes of later rows.
 */
interface Row {
  codes?: ReadonlySet<string> | readonly string[]
  /** How a code of the row may begin. */
  beginning?: string
  statuses?: readonly number[]
  /** Without one, nobody knows whether a cover still comes. */
  copy?: Pick<CoverGenerationFailure, 'message' | 'action'>
}

const REFRESH_COPY = { message: '封面资料需要刷新或补充，请刷新页面后重试或上传图片', action: 'upload' } as const
const QUOTE_CHANGED = { message: '封面报价已变化，请重新获取报价后再试', action: 'retry' } as const
const QUOTE_UNAVAILABLE = { message: COVER_QUOTE_UNAVAILABLE_MESSAGE, action: 'retry' } as const
/**
 * Serves the conflict codes and, further down, any 409 that no earlier row has claimed.
 */
const WORK_CHANGED = { message: COVER_WORK_CHANGED_MESSAGE, action: 'reload' } as const
const UNFINISHED = { message: '封面生成未完成，请稍后重试或上传图片', action: 'upload' } as const
const NO_PROVIDER = { message: '当前暂时无法使用 AI 生成封面，请稍后重试或上传图片', action: 'upload' } as const

/** The first row that fits decides. */
const ROWS: readonly Row[] = [
  {
    codes: ['permission_denied', 'forbidden'],
    statuses: [403],
    copy: { message: '当前账号无权修改这部作品，请返回作品列表核对账号', action: 'reload' },
  },
  {
    codes: ['asset_not_found'],
    statuses: [404],
    copy: { message: '作品暂不可用，请返回作品列表核对作品和账号', action: 'reload' },
  },
  {
    codes: [
      'idempotency_key_in_use',
      'model_billing_in_progress_replay',
      'model_billing_start_in_progress',
      'model_billing_terminal_replay',
    ],
  },
  {
    codes: ['cover_state_unavailable'],
    copy: { message: '本次未开始生成封面，请检查浏览器存储设置后重新进入', action: 'reload' },
  },
  { codes: ['cover_generation_cancelled'], copy: { message: '', action: 'retry' } },
  {
    codes: ['cover_confirmation_failed'],
    copy: { message: '未能打开确认提示，本次未生成封面，请重试', action: 'retry' },
  },
  { codes: ['cover_quote_unavailable'], copy: QUOTE_UNAVAILABLE },
  {
    codes: AUTH_REQUIRED_CODES,
    statuses: [401],
    copy: { message: '登录状态已失效，请重新登录后再生成封面', action: 'login' },
  },
  {
    codes: COVER_INSUFFICIENT_POINTS_CODES,
    copy: { message: '可用积分不足，本次未生成封面，请补充积分后重试', action: 'points' },
  },
  { codes: COVER_CONFLICT_CODES, copy: WORK_CHANGED },
  {
    codes: ['model_quote_stale', 'quote_policy_changed', 'policy_changed', 'policy_version_changed'],
    copy: QUOTE_CHANGED,
  },
  { codes: COVER_QUOTE_STALE_CODES, copy: QUOTE_UNAVAILABLE },
  { beginning: 'aigc_metadata_', copy: UNFINISHED },
  { statuses: [409], copy: WORK_CHANGED },
  {
    codes: COVER_PROVIDER_BUSY_CODES,
    statuses: [429],
    copy: { message: '生成请求较多，请稍后重试', action: 'retry' },
  },
  { codes: COVER_PROVIDER_UNAVAILABLE_CODES, beginning: 'object_store_', copy: NO_PROVIDER },
]

/**
 * Searched after all other rows, so a 422 with insufficient_balance still asks for points.
 */
const OF_INPUT: readonly Row[] = [
  { codes: ['cover_input_missing'], copy: { message: '请补充内容简介后重试，或上传封面图片', action: 'upload' } },
  { codes: COVER_INPUT_INVALID_CODES, statuses: [400, 422], copy: REFRESH_COPY },
]

/** What the creator reads when no cover was drawn, and what the page offers next. */
export function mapCoverGenerationFailure(failure: FailedGeneration = {}): CoverGenerationFailure {
  const { status, phase = '', generationRecovery = '' } = failure
  // Codes are compared trimmed and in lower case, so " UNAUTHORIZED " fits "unauthorized".
  const code = failure.code?.trim().toLowerCase() ?? ''
  const fits = ({ codes = [], beginning, statuses = [] }: Row): boolean =>
    new Set(codes).has(code) ||
    (beginning !== undefined && code.startsWith(beginning)) ||
    (status !== undefined && statuses.includes(status))
  // The price is asked without the work's details, so they can't be what is wrong with it.
  const rows = phase === 'quote' ? ROWS : [...ROWS, ...OF_INPUT]
  const row = rows.find(fits)
  // Only for failures without a row: "unheard_of" with 410 is a refusal and gets the unfinished
  // copy, while with 500 it stays open. A row that has no copy must not end up here, which is why
  // the row itself is tested.
  const isRefused = !row && phase !== 'quote' && isRefusal(failure)
  const copy = isRefused ? UNFINISHED : row?.copy
  // model_billing_terminal_replay with 409 stops at its own row, which has no copy, and so stays
  // open instead of reaching the general 409 row.
  return copy ? { ...copy, outcomeUnknown: false } : coverFailureCopy(phase, generationRecovery)
}
