import type { WithdrawalCapability } from './withdrawal-calls'
import type { WithdrawalStatus } from './withdrawal-record'

/** Real money can't be paid out yet, or nobody knows whether it can. */
export const needsCapabilityNotice = ({ readiness, reasonCode }: WithdrawalCapability): boolean =>
  readiness === 'blocked_by_env' || reasonCode === 'payout_provider_unavailable'

/** About a withdrawal that has been dealt with. Whether the money has arrived isn't known here, and never said. */
export const withdrawalResultCopy = ({ reasonCode }: WithdrawalCapability) =>
  reasonCode === 'finance_sandbox'
    ? {
        heading: '内部资金沙箱已处理',
        statusLabel: '内部沙箱处理完成（零真实出金）',
        timeLabel: '服务端处理时间',
        detail: '当前为内部资金沙箱，零真实出金；以服务端提现记录为准。',
      }
    : {
        heading: '提现处理已确认',
        statusLabel: '内部处理完成（外部到账未确认）',
        timeLabel: '服务端处理时间',
        detail: '服务端记录已完成内部处理，尚无真实出金 Provider 到账确认。',
      }

/** As a list shows it. */
export function describeStatus(status: WithdrawalStatus, capability: WithdrawalCapability) {
  if (status === 'failed') return { label: '打款失败', tone: 'danger', arrival: '未到账' } as const
  if (status === 'processing') return { label: '内部处理中', tone: 'warning', arrival: '外部出金未确认' } as const
  return { label: withdrawalResultCopy(capability).statusLabel, tone: 'warning', arrival: '外部到账未确认' } as const
}
