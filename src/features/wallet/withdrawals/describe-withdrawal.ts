/*
 * Turns one withdrawal and the server's capability into what a page shows: picture, mark, heading,
 * description and labelled facts. `describeWithdrawal` needs a record, while `describeResult` also
 * copes with none and names a `detailId` only for a success. Both start from an entry of `LOOKS`
 * and take the words for a success from `withdrawalResultCopy`, so these depend on the capability
 * as well as on the record.
 */
import type { Fact } from '@/components/card/FactList.vue'
import { formatYuan } from '../payments/money-texts'
import type { OneWithdrawal, WithdrawalCapability } from './withdrawal-calls'
import { withdrawalMethodDisplay, type WithdrawalRecord, type WithdrawalStatus } from './withdrawal-record'
import { needsCapabilityNotice, withdrawalResultCopy } from './withdrawal-texts'

const PICTURES = '/static/mine-services/withdraw-'
/** Nobody here knows when money arrives, or under which number. */
const NONE = '—'

/** Dots for a withdrawal that goes on. The others need attention, also a success: no money is ever seen to arrive. */
const LOOKS = {
  success: { tone: 'notice', mark: 'attention', picture: `${PICTURES}cash.png` },
  processing: { tone: 'processing', picture: `${PICTURES}cash.png` },
  failed: { tone: 'failed', mark: 'attention', picture: `${PICTURES}failed.png` },
} as const

/**
 * Typed by `WithdrawalStatus`, so a new status doesn't compile until it has its text here.
 */
const STATES: Record<WithdrawalStatus, string> = {
  success: '服务端已处理',
  processing: '内部审核中',
  failed: '打款失败',
}

/**
 * The record's own end comes first. The capability decides only while the withdrawal is
 * processing, and there the sandbox is told before the general notice.
 */
function explain({ status, failureReason }: WithdrawalRecord, capability: WithdrawalCapability): string {
  if (status === 'success') return withdrawalResultCopy(capability).detail
  if (status === 'failed') return failureReason ?? '请核对账户后重新申请'
  if (capability.reasonCode === 'finance_sandbox') return '打款由内部资金沙箱处理，以服务端提现记录为准'
  return needsCapabilityNotice(capability)
    ? '仅已创建内部提现意图；真实出金 Provider 未接通，未发生外部打款'
    : '打款处理中，以服务端提现记录为准'
}

/** All that is known of one withdrawal. */
export function describeWithdrawal(record: WithdrawalRecord, capability: WithdrawalCapability) {
  const { status, transactionNo, failureReason } = record
  const copy = withdrawalResultCopy(capability)
  const headings = { success: copy.heading, processing: '内部处理中', failed: '提现失败' }
  // The last two rows appear only when the record has something for them: six rows without a
  // transaction number and a reason, eight with both.
  const facts: Fact[] = [
    { label: '提现金额', value: formatYuan(record.amountCents) },
    { label: '提现方式', value: withdrawalMethodDisplay(record.method).label },
    { label: '到账账户', value: record.accountLabel },
    { label: '申请时间', value: record.appliedLabel },
    { label: status === 'success' ? copy.timeLabel : '到账时间', value: NONE },
    { label: '当前状态', value: STATES[status] },
    ...(transactionNo ? [{ label: '交易流水', value: transactionNo }] : []),
    ...(failureReason ? [{ label: '状态说明', value: failureReason }] : []),
  ]
  return { ...LOOKS[status], heading: headings[status], description: explain(record, capability), facts }
}

/** What came of a request. It is told as settled only when the server says so. */
export function describeResult({ record, capability }: OneWithdrawal) {
  // A missing record fails this test too, so it shares the unconfirmed answer below with
  // processing and failed ones.
  if (record?.status === 'success') {
    const copy = withdrawalResultCopy(capability)
    const facts: Fact[] = [
      { label: '提现金额', value: formatYuan(record.amountCents) },
      { label: copy.timeLabel, value: NONE },
      { label: '当前状态', value: copy.statusLabel },
      { label: '提现单号', value: NONE },
    ]
    const description = `提现方式：${withdrawalMethodDisplay(record.method).label}。${copy.detail}`
    return {
      receipt: { ...LOOKS.success, heading: copy.heading, description, facts },
      detailId: record.withdrawalId,
    }
  }
  // Without a record this isn't a text, and `filter(Boolean)` below drops it, so that the advice
  // stands alone without an empty line before it.
  const state = record && `当前状态：${record.status === 'processing' ? '处理中' : '未成功'}`
  const advice = record
    ? '请从提现记录核对当前进度；未确认前请勿重复申请。'
    : '没有可核验的提现单号，请从提现记录重新进入。'
  // Processing takes the look of a success here, with the attention mark instead of the dots: the
  // heading says that the result is unconfirmed.
  const look = { ...LOOKS[record?.status === 'failed' ? 'failed' : 'success'] }
  return {
    receipt: {
      ...look,
      heading: '提现结果未确认',
      description: [state, advice].filter(Boolean).join('\n'),
      facts: [],
    },
    detailId: '',
  }
}
