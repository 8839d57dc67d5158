/*
 * Turns a withdrawal as the server sends it into the record that the wallet shows. The schema
 * checks the shape first; then the state is reduced to three statuses, and time, account and
 * reference become display texts. A value that doesn't fit gives null instead of an error, so one
 * bad item can't spoil a list.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, instant } from '@/lib/decode'
import { formatPaymentTime } from '../payments/money-texts'
import { displayableReference } from '../payments/order-details'

export type WithdrawalMethod = 'wechat' | 'alipay'
export type WithdrawalStatus = 'success' | 'processing' | 'failed'

/** Money that a creator has asked for. Nobody here knows whether it has arrived. */
export interface WithdrawalRecord {
  withdrawalId: string
  /** In fen. */
  amountCents: number
  method: WithdrawalMethod
  status: WithdrawalStatus
  /**
   * Empty when the time can't be formatted.
   */
  appliedLabel: string
  accountLabel: string
  /** "2026年3月" */
  monthLabel: string
  transactionNo: string | null
  failureReason: string | null
}

/** In any other state it is under way. */
const ENDS = new Map<string, WithdrawalStatus>([
  ['succeeded', 'success'],
  ['failed', 'failed'],
  ['cancelled', 'failed'],
])

// It may be missing, too.
const anything = v.optional(v.unknown())

/**
 * `state` takes any filled text, so a state that is new here still decodes, as `processing`.
 * Fractions of a fen are turned down.
 */
const wireSchema = v.object({
  withdrawalId: filled,
  amountMinor: v.pipe(v.number(), v.safeInteger()),
  destinationType: v.picklist(['wechat', 'alipay']),
  state: filled,
  createdAt: instant,
  providerReference: anything,
  riskReasonCode: anything,
})

const ACCOUNTS = { wechat: '微信内部意图', alipay: '支付宝内部意图' } as const

/**
 * The missing payout provider is told whatever the status; other reasons only once it has failed.
 */
function whyItFailed(reason: unknown, status: WithdrawalStatus): string | null {
  if (reason === 'payout_provider_unavailable') return '真实出金 Provider 未接通，当前仅处于内部审核状态'
  return status === 'failed' ? (displayableReference(reason) ?? '提现未执行') : null
}

export function decodeWithdrawalRecord(value: unknown): WithdrawalRecord | null {
  const wire = decodeOrNull(wireSchema, value)
  if (!wire) return null
  const { withdrawalId, amountMinor: amountCents, destinationType: method, providerReference, riskReasonCode } = wire
  const status = ENDS.get(wire.state) ?? 'processing'
  // The month is that of the device's time zone. `getMonth` counts from 0: March gives 2, plus 1
  // is "2026年3月".
  const createdAt = new Date(wire.createdAt)
  return {
    withdrawalId,
    amountCents,
    method,
    status,
    appliedLabel: formatPaymentTime(createdAt.toISOString()) ?? '',
    accountLabel: ACCOUNTS[method],
    monthLabel: `${createdAt.getFullYear()}年${createdAt.getMonth() + 1}月`,
    transactionNo: displayableReference(providerReference),
    failureReason: whyItFailed(riskReasonCode, status),
  }
}

export const withdrawalMethodDisplay = (method: WithdrawalMethod) =>
  method === 'alipay'
    ? ({ label: '支付宝提现', badge: '支', look: 'alipay' } as const)
    : ({ label: '微信提现', badge: '微', look: 'wechat' } as const)
