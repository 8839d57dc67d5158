import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { fundsScopeOf, type FundsScope } from '../payments/payment-record'
import { decodeAdvertisingEarnings, decodeFlowerShares, type EarningsEntry } from './earnings-entries'
import { decodeWithdrawalRecord, type WithdrawalRecord } from './withdrawal-record'

const ALL = '/api/v1/withdrawals'

/** Whether money can be asked for now, and which. */
export interface WithdrawalCapability {
  readonly readiness: 'ready' | 'blocked_by_env'
  readonly reasonCode: 'finance_sandbox' | 'payout_provider_unavailable' | 'request_recovery_unavailable' | null
  readonly message: string
  readonly fundsScope: FundsScope | null
}

/** Until the server has told. */
export const UNREAD_CAPABILITY: WithdrawalCapability = Object.freeze({
  readiness: 'ready',
  reasonCode: null,
  message: '',
  fundsScope: null,
})
const BLOCKED: WithdrawalCapability = Object.freeze({
  readiness: 'blocked_by_env',
  reasonCode: 'request_recovery_unavailable',
  fundsScope: null,
  message: '暂时无法确认提现申请能力，请稍后重试',
})
const CAPABILITIES: Record<FundsScope, WithdrawalCapability> = {
  sandbox: Object.freeze({
    readiness: 'ready',
    reasonCode: 'finance_sandbox',
    fundsScope: 'sandbox',
    message: '当前为内部资金沙箱：提现零真实出金，申请与状态以服务端回执为准。',
  }),
  real: Object.freeze({
    readiness: 'ready',
    reasonCode: 'payout_provider_unavailable',
    fundsScope: 'real',
    message: '提现申请与进度以服务端回执为准。',
  }),
}

/** Fails as the request does; null for an answer of another kind. */
export async function readRequestFunds(): Promise<FundsScope | null> {
  const { data } = await getConsumerApiClient().request(`${ALL}/request-capability`, {
    headers: { 'Cache-Control': 'no-store' },
  })
  const { receiptVersion, fundsScope } = isObjectRecord(data) ? data : {}
  return receiptVersion === 1 ? fundsScopeOf(fundsScope) : null
}

/** Never fails: what can't be known allows nothing. */
export async function readWithdrawalCapability(): Promise<WithdrawalCapability> {
  const fundsScope = await readRequestFunds().catch(() => null)
  return fundsScope ? CAPABILITIES[fundsScope] : BLOCKED
}

export interface WithdrawalSnapshot {
  /** In fen. */
  availableAmountCents: number
  earnings: EarningsEntry[]
  /** As the server has them, the newest first. */
  records: WithdrawalRecord[]
}

const listSchema = v.object({
  availableMinor: wholeNumber,
  items: v.optional(v.array(v.unknown()), []),
})

async function readItems(path: string): Promise<unknown> {
  const { data } = await getConsumerApiClient().request(path)
  return isObjectRecord(data) ? data.items : undefined
}

/** Fails as the requests do. A balance is true or isn't shown; a record that can't be read is only left out. */
export async function fetchWithdrawalSnapshot(includeEarnings = true): Promise<WithdrawalSnapshot> {
  const [{ data }, advertising, shares] = await Promise.all([
    getConsumerApiClient().request(ALL),
    includeEarnings ? readItems('/api/v1/earnings/advertising') : [],
    includeEarnings ? readItems('/api/v1/earnings') : [],
  ])
  const { availableMinor, items } = decode(listSchema, data)
  return {
    availableAmountCents: availableMinor,
    earnings: [...decodeAdvertisingEarnings(advertising), ...decodeFlowerShares(shares)],
    records: items.flatMap((item) => decodeWithdrawalRecord(item) ?? []),
  }
}

export interface WithdrawalBook {
  snapshot: WithdrawalSnapshot
  capability: WithdrawalCapability
}

/** What a creator has and has asked for, and whether they can ask for more. Fails as the snapshot does. */
export async function fetchWithdrawalBook(includeEarnings: boolean): Promise<WithdrawalBook> {
  const [snapshot, capability] = await Promise.all([
    fetchWithdrawalSnapshot(includeEarnings),
    readWithdrawalCapability(),
  ])
  return { snapshot, capability }
}

/** Null when it can't be had. */
export async function fetchWithdrawal(withdrawalId: string): Promise<WithdrawalRecord | null> {
  if (!withdrawalId.trim()) return null
  try {
    const { data } = await getConsumerApiClient().request(`${ALL}/${encodeURIComponent(withdrawalId)}`)
    return decodeWithdrawalRecord(data)
  } catch {
    return null
  }
}

export interface OneWithdrawal {
  /** Null when none was asked for. */
  record: WithdrawalRecord | null
  capability: WithdrawalCapability
}

/** Fails when the withdrawal can't be had. */
export async function fetchOneWithdrawal(withdrawalId: string): Promise<OneWithdrawal> {
  const [record, capability] = await Promise.all([
    withdrawalId ? fetchWithdrawal(withdrawalId) : null,
    readWithdrawalCapability(),
  ])
  if (withdrawalId && !record) throw new Error('withdrawal unavailable')
  return { record, capability }
}
