import { formatPointCount } from '@/features/wallet/payments/money-texts'
import type { PromoCreationRecord } from '../../creations/creation-record'

/** The day of work that was paid for is over. */
export const isRoundTimedOut = (production: PromoCreationRecord | null): boolean =>
  production?.point_billing?.state === 'timed_out' &&
  production.state !== 'abandoned' &&
  production.state !== 'revoking'

/** Points may still be charged or given back. */
export function isBillingOpen(production: PromoCreationRecord | null): boolean {
  const billing = production?.point_billing
  return billing !== undefined && (billing.state !== 'settled' || billing.cost_pending)
}

/** What is said of a production's points. Empty when nothing was charged. */
export function billingStatusText(production: PromoCreationRecord | null): string {
  const billing = production?.point_billing
  if (!billing) return ''
  const settled = `累计扣除 ${formatPointCount(billing.settled_points)} 积分`
  if (billing.state === 'active') {
    if (production?.final_delivery?.state === 'stored') return '正在结算积分'
    return billing.deadline === null
      ? `按环节结算，${settled}`
      : `本轮已冻结 ${formatPointCount(billing.held_points)} 积分`
  }
  const released = billing.released_points > 0 ? `，本轮释放 ${formatPointCount(billing.released_points)} 积分` : ''
  return `${settled}${released}${billing.cost_pending ? '，费用核对中' : ''}`
}

/** What a creator says yes to before a production begins. */
export interface StartConfirmation {
  required: number
  /** Null when nobody could tell. */
  available: number | null
  /** The server has refused to begin. */
  isRefused?: boolean
}

export function describeStart({ required, available, isRefused = false }: StartConfirmation) {
  const missing = available === null ? 0 : Math.max(0, required - available)
  const isShort = isRefused || missing > 0
  const balance =
    available === null
      ? '当前可用积分不足。'
      : `当前可用 ${formatPointCount(available)}，还差 ${formatPointCount(missing)} 积分。`
  return {
    isShort,
    title: isShort ? '积分不足' : '开始生成宣发？',
    message: `开始时需至少 ${formatPointCount(required)} 积分。${isShort ? balance : '不冻结积分，'}各环节完成后按实际费用扣除。`,
    confirmLabel: isShort ? '去购买积分' : '继续生成',
  }
}
