/*
 * Turns whatever a request throws into one kind of error, with a message for the screen, a kind to
 * branch on and, where they pass a check, the status and the server's code. toPromoServiceError
 * takes the facts out of the failure, goes through a table from top to bottom and builds the error
 * from what it finds.
 */
import { failureFacts } from '@/api/api-client-error'

export type PromoServiceErrorKind = 'unavailable' | 'invalid' | 'forbidden' | 'conflict' | 'pending'

/**
 * What went wrong with a production. "conflict": it has changed elsewhere, so read it again. "pending": an earlier step must
 * be settled first. The message is what the creator reads.
 */
export class PromoServiceError extends Error {
  readonly status?: number
  readonly serverCode?: string

  constructor(
    message: string,
    readonly kind: PromoServiceErrorKind = 'unavailable',
    cause: { status?: unknown; serverCode?: unknown } = {},
  ) {
    super(message)
    this.name = 'PromoServiceError'
    const { status, serverCode } = cause
    // 200, 404.5 and the text '404' are all dropped, and the field stays undefined.
    if (Number.isInteger(status) && Number(status) >= 400 && Number(status) <= 599) this.status = Number(status)
    if (typeof serverCode === 'string' && /^\w{1,96}$/.test(serverCode)) this.serverCode = serverCode
  }
}

export const invalidPromoData = (): PromoServiceError =>
  new PromoServiceError('制作服务返回的数据暂不可用，请重新读取', 'invalid')

interface Row {
  statuses?: readonly unknown[]
  codes?: readonly unknown[]
  message: string
  kind?: PromoServiceErrorKind
}

/** The first row that fits decides. */
const ROWS: readonly Row[] = [
  { statuses: [401, 403], message: '登录或作品访问权限已变化，请重新进入', kind: 'forbidden' },
  {
    codes: ['promo_review_source_version_changed'],
    message: '故事版本已更新，请返回故事卡重新发起制作',
    kind: 'conflict',
  },
  {
    statuses: [409],
    codes: ['promo_review_source_handoff_origin_missing', 'promo_review_source_handoff_origin_changed'],
    message: '这个故事版本暂不支持资产准备，请核对原始创作资料',
  },
  { statuses: [409], message: '制作进度已变化，请读取最新内容后再保存', kind: 'conflict' },
  { statuses: [404], message: '当前制作或故事版本不可用，请从已完成故事重新进入' },
  { statuses: [503], message: '制作服务暂未就绪，请稍后重试' },
]

export function toPromoServiceError(failure: unknown): PromoServiceError {
  // Converting twice keeps the first kind and message.
  if (failure instanceof PromoServiceError) return failure
  const cause = failureFacts(failure)
  // A list that a row leaves out sets no condition. A 409 with promo_review_source_version_changed
  // stops at its own row, before the general 409. When no row fits, kind is undefined and the
  // constructor's default 'unavailable' applies.
  const { message, kind } = ROWS.find(
    ({ statuses, codes }) => (statuses?.includes(cause.status) ?? true) && (codes?.includes(cause.serverCode) ?? true),
  ) ?? { message: '请求结果暂未确认，请重试核对原操作' }
  return new PromoServiceError(message, kind, cause)
}
