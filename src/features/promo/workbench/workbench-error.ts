import { failureFacts } from '@/api/api-client-error'
import { isPointsInsufficientError } from '@/features/create/billing/points-shortfall'
import { isObjectRecord } from '@/lib/object-record'

/**
 * "unavailable": the same action may be tried again. "invalid": something must be read or entered anew. "forbidden": the
 * production belongs to somebody else by now. "pending": the server is still at it, so wait and look again.
 */
export type PromoWorkbenchErrorKind = 'unavailable' | 'invalid' | 'forbidden' | 'pending'

/** Its message is what the creator reads. */
export class PromoWorkbenchError extends Error {
  constructor(
    message: string,
    readonly kind: PromoWorkbenchErrorKind = 'unavailable',
  ) {
    super(message)
    this.name = 'PromoWorkbenchError'
  }
}

export const DATA_ERROR_MESSAGE = '资产制作数据暂不可用，请重新读取'

export const workbenchDataError = (): PromoWorkbenchError => new PromoWorkbenchError(DATA_ERROR_MESSAGE, 'invalid')

/** The server's code for an operation that it hasn't begun. */
export const NOT_ADMITTED = 'promo_workbench_not_admitted'

const BY_STATUS: readonly [statuses: readonly number[], message: string, kind: PromoWorkbenchErrorKind][] = [
  [[400, 422], '提交内容未通过检查，请检查照片或填写内容后重试', 'invalid'],
  [[401, 403], '登录或作品访问权限已变化，请重新进入', 'forbidden'],
  [[409, 412], '资产状态已变化，请刷新后核对当前选择', 'unavailable'],
  [[503], '资产制作功能升级中，请稍后重试', 'unavailable'],
]

/** The signed-in person may not see the production any more, whether its own service or the workbench says so. */
export const isAccessDenied = (failure: unknown): boolean =>
  (isObjectRecord(failure) && failure.kind === 'forbidden') || toPromoWorkbenchError(failure).kind === 'forbidden'

/** What a failure says itself is never shown. */
export function toPromoWorkbenchError(failure: unknown): PromoWorkbenchError {
  if (failure instanceof PromoWorkbenchError) return failure
  if (isPointsInsufficientError(failure)) return new PromoWorkbenchError('积分不足，请充值后重试')
  const { status, serverCode } = failureFacts(failure)
  if (serverCode === NOT_ADMITTED && (status === 409 || status === 422)) {
    return new PromoWorkbenchError('本次操作尚未提交，请检查当前候选、输入或依赖资产后重试')
  }
  const [, message, kind] = BY_STATUS.find(([statuses]) => statuses.some((one) => one === status)) ?? []
  return new PromoWorkbenchError(message ?? '正在同步处理进度，请稍候…', kind ?? 'pending')
}
