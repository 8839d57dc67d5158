/*
 * Turns one ledger line into the texts of its detail page. The sign at the front of the amount
 * chooses between the wording for income and for spending. A receipt is added only to income of
 * the categories activity and purchased, and it is built from the same rows as the plain facts.
 */
import type { Fact } from '@/components/card/FactList.vue'
import { formatPointCount } from '../../payments/money-texts'
import type { PointsLedgerItem } from '../points-ledger'

/** What the page about a line of the account tells. */
export interface RecordDetails {
  title: string
  isIncome: boolean
  facts: Fact[]
  /** For points that came in by an activity or a purchase. */
  receipt: { heading: string; description: string; facts: Fact[] } | null
}

const TITLES = {
  activity: '活动积分详情',
  purchased: '积分购买详情',
  consumed: '积分消耗详情',
  refunded: '积分退款详情',
  reset: '积分重置详情',
} as const

export function describeRecord(record: PointsLedgerItem): RecordDetails {
  const { title, amount, category, categoryCode, occurredAt } = record
  const isIncome = amount.startsWith('+')
  // Not every ledger item has this field; a missing one and a null both leave the balance row out.
  const after = 'balanceAfterMinor' in record ? record.balanceAfterMinor : null
  const facts: Fact[] = [
    { label: isIncome ? '积分来源' : '记账事项', value: record.sourceLabel || title },
    { label: '积分类型', value: category },
    { label: isIncome ? '到账时间' : '记账时间', value: occurredAt },
    ...(after === null ? [] : [{ label: '记账后余额', value: `${formatPointCount(after)} 积分` }]),
  ]
  // Puts amount and status between category and time, so it relies on the order of `facts`.
  const arrived = [
    ...facts.slice(0, 2),
    { label: '到账积分', value: amount },
    { label: '到账状态', value: '已到账' },
    ...facts.slice(2),
  ]
  // Cuts off the leading sign: "+60" gives "60". Only the receipts use it.
  const count = amount.slice(1)
  const receipts = {
    activity: { heading: '活动积分已到账', description: `${title} ${count} 积分，已计入活动积分`, facts: arrived },
    purchased: {
      heading: '积分已到账',
      description: `已到账 ${count} 积分，可在增购积分明细中查看流水`,
      facts: arrived,
    },
  }
  const hasReceipt = isIncome && (categoryCode === 'activity' || categoryCode === 'purchased')
  return { title: TITLES[categoryCode], isIncome, facts, receipt: hasReceipt ? receipts[categoryCode] : null }
}
