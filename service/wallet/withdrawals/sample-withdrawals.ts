/*
 * Builds eight withdrawals of one sample person, each with a fixed fate, which stateOf returns as
 * it is instead of working out a state from the withdrawal's age.
 */
import { findSamplePerson } from '../../people'
import type { KeptWithdrawal } from './kept-withdrawal'

const DAY_MS = 24 * 3_600_000

const FATES: readonly [fate: NonNullable<KeptWithdrawal['fate']>, daysAgo: number, reason?: string][] = [
  ['risk_review', 1, 'payout_provider_unavailable'],
  ['submitted', 4],
  ['reconciling', 9],
  ['succeeded', 14],
  ['failed', 21, '收款账号未实名'],
  ['succeeded', 35],
  ['cancelled', 41],
  ['succeeded', 46],
]

/** 林晚's, in every state and over two months. */
export function sampleWithdrawals(): KeptWithdrawal[] {
  const ownerId = findSamplePerson('linwan')?.userId ?? ''
  // Index 4, the failed one, gets 3000 + 4 * 750 = 6000 minor units, and alipay because 4 % 3 is
  // 1.
  return FATES.map(([fate, daysAgo, riskReasonCode], index) => ({
    withdrawalId: `withdrawal-${fate}-${index}`,
    clientRequestId: `wd-sample-request-${index}`,
    ownerId,
    fate,
    fundsScope: 'real',
    expectedFundsScope: 'real',
    amountMinor: 3000 + index * 750,
    riskReasonCode,
    destinationType: index % 3 === 1 ? 'alipay' : 'wechat',
    createdAtMs: Date.now() - daysAgo * DAY_MS,
  }))
}
