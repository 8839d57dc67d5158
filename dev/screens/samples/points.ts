import type { PointsLedgerItem } from '@/features/wallet/points/points-ledger'
import { sampleOf } from '../screen-sample'

const row = (id: string, title: string, amount: string, more: Partial<PointsLedgerItem> = {}) =>
  ({
    ...{ id, title, amount, category: '活动积分', categoryCode: 'activity', occurredAt: '2026/12/24 09:05' },
    ...{ sourceLabel: title, balanceAfterMinor: 4200 },
    ...more,
  }) as PointsLedgerItem
const watched = row('1', '观看短剧奖励', '+200')
const bought = row('2', '购买积分', '+1,000', { category: '增购积分', categoryCode: 'purchased' })
const items = [
  watched,
  bought,
  {
    ...{ id: '3', failedOrderId: 'o', title: '购买积分', amount: '支付失败', category: '增购积分 · 支付未成功' },
    ...{ categoryCode: 'purchased' as const, occurredAt: '2026/12/23 21:40' },
  },
  row('4', '邀请注册奖励', '+100'),
]
const spent = row('5', '创作积分消耗', '\u221250', { category: '积分消耗', categoryCode: 'consumed' })
const balance = {
  ...{ postedMinor: 4200, pendingMinor: 0, availableMinor: 4200 },
  sources: { purchasedMinor: 3000, activityMinor: 1200 },
}
const rows = { items, nextCursor: 'next', page: { items, nextCursor: 'next' }, running: null, failed: null }
const none = { items: [], nextCursor: null, page: null, running: null, failed: null }
const empty = { ...none, page: { items: [], nextCursor: null } }
const given = { title: '积分中心', balance, tab: 'increase', category: 'all', canBuy: true, hasTasks: true } as const
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

export default {
  PointsCenterScreen: sampleOf(() => import('@/features/wallet/points/ledger/PointsCenterScreen.vue'), {
    route: 'pages/me/points-center',
    shell,
    states: {
      ready: { ...given, list: rows },
      empty: { ...given, tab: 'consume', balance: { ...balance, sources: null }, list: empty },
      loading: { ...given, balance: null, balanceLoading: true, list: { ...none, running: 'first' } },
      failed: {
        ...{ ...given, balance: null, balanceError: '余额暂时无法加载' },
        list: { ...none, failed: { load: 'first', why: { ok: false } } },
      },
    },
  }),
  PointsRecordDetailScreen: sampleOf(() => import('@/features/wallet/points/ledger/PointsRecordDetailScreen.vue'), {
    route: 'pages/me/points-center',
    shell,
    states: { activity: { record: watched }, purchased: { record: bought }, spent: { record: spent } },
  }),
}
