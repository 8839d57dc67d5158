import { failureFacts, isRefusal } from '@/api/api-client-error'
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

interface Answer {
  message: string
  kind: PromoWorkbenchErrorKind
  /** Refused for good, for what was sent or for what has changed: sending it again would only be refused again. */
  refuses?: 'content' | 'state'
}

export const SYNCING = { message: '正在同步处理进度，请稍候…', kind: 'pending' } as const
const UNFIT = {
  message: '提交内容未通过检查，请检查照片或填写内容后重试',
  kind: 'invalid',
  refuses: 'content',
} as const
const CLOSED = { message: '登录或作品访问权限已变化，请重新进入', kind: 'forbidden' } as const
const CHANGED = { message: '资产状态已变化，请刷新后核对当前选择', kind: 'unavailable', refuses: 'state' } as const

/** Also for what a later server will refuse. */
const REFUSED = { message: '本次操作未被受理，请核对后重试', kind: 'unavailable', refuses: 'content' } as const

const ANSWERS: ReadonlyMap<number, Answer> = new Map<number, Answer>([
  [400, UNFIT],
  [401, CLOSED],
  [403, { ...CLOSED, refuses: 'content' }],
  // Most often something is looked for that isn't there yet.
  [404, { ...SYNCING, refuses: 'content' }],
  [409, CHANGED],
  [412, CHANGED],
  [413, { ...SYNCING, refuses: 'content' }],
  [422, UNFIT],
  [503, { message: '资产制作功能升级中，请稍后重试', kind: 'unavailable' }],
])

const answerOf = (failure: unknown): Answer =>
  ANSWERS.get(failureFacts(failure).status ?? 0) ?? (isRefusal(failure) ? REFUSED : SYNCING)
export const refusalOf = (failure: unknown): Answer['refuses'] => answerOf(failure).refuses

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
  const { message, kind } = answerOf(failure)
  return new PromoWorkbenchError(message, kind)
}
