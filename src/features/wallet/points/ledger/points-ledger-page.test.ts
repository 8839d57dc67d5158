/*
 * Tests the points ledger page against prepared server replies, and the details told about a
 * single record. A test reassigns `ledger` or `balance` to change what the server says next, then
 * waits with `pass` before it looks at the page. The app is opened anew and somebody signed in
 * before each test; afterwards the page setups are closed before the app.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { PointsLedgerItem } from '../points-ledger'
import { describeRecord } from './record-details'
import { usePointsLedgerPage } from './use-points-ledger-page'

const posting = (postingId: string, signedAmountMinor = 20) => ({
  postingId,
  operation: 'points.reward.watch',
  category: '活动积分',
  categoryCode: 'activity',
  signedAmountMinor,
  createdAt: '2026-12-24T09:05:00Z',
  balanceAfterMinor: 1200,
})

type Reply = { data?: unknown; status?: number; error?: string }
let app: AccountApp
let ledger: Reply
let balance: Reply
beforeEach(() => {
  ledger = { data: { items: [posting('1'), posting('2')], hasMore: true, nextCursor: 'c' } }
  balance = { data: { postedMinor: 9, pendingMinor: 0, availableMinor: 9 } }
  // The routes are functions, so a request gets whatever `ledger` and `balance` hold at that
  // moment.
  app = openAccountApp({ '/api/v1/points/ledger': () => ledger, '/api/v1/points/balance': () => balance })
  signIn('chenmo')
})
afterEach(() => {
  closePageSetups()
  app.close()
})
function signIn(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}
const pass = () => new Promise((resolve) => setTimeout(resolve, 5))
const asked = () => app.sent.filter(({ path }) => path.endsWith('/ledger')).length

it('asks once for each tab and visit, and keeps every line once', async () => {
  const { result: page, hide, show } = openPageSetup(usePointsLedgerPage)
  await pass()
  // Line '2' comes a second time with 30 instead of 20: the newer amount has to win, and the line
  // must keep its place.
  ledger = { data: { items: [posting('2', 30), posting('3')], hasMore: false } }
  page.loadMore()
  await pass()
  expect(page.list.value.items.map(({ id, amount }) => id + amount)).toEqual(['1+20', '2+30', '3+20'])
  page.selectTab('consume')
  await pass()
  page.selectTab('increase')
  await pass()
  // The first look, the next page and 'consume' make three; going back to 'increase' adds none.
  expect(asked()).toBe(3)
  hide()
  show()
  await pass()
  expect(asked()).toBe(4)
})

it('keeps what it shows when the next look fails, and nothing for another person', async () => {
  const { result: page, hide, show, takesBack } = openPageSetup(usePointsLedgerPage)
  await pass()
  balance = ledger = { status: 500, error: 'boom' }
  hide()
  show()
  await pass()
  expect([page.balance.value?.availableMinor, page.balanceError.value]).toEqual([9, ''])
  const [record] = page.list.value.items
  if (record) page.open(record)
  // The first `takesBack` closes the open record, the second finds nothing left to close.
  expect([takesBack(), page.selected.value, takesBack()]).toEqual([true, null, false])
  signIn('linwan')
  // There is no `pass` after the sign-in: the former person's data must be gone at once, before
  // any new reply.
  expect([page.balance.value, page.list.value.items]).toEqual([null, []])
})

const record = (more: Partial<PointsLedgerItem>): PointsLedgerItem =>
  ({
    id: '1',
    title: '购买积分',
    amount: '+1,000',
    category: '增购积分',
    categoryCode: 'purchased',
    occurredAt: 'then',
    sourceLabel: '',
    balanceAfterMinor: null,
    ...more,
  }) as PointsLedgerItem

it.each([
  [{}, '积分购买详情', ['积分来源', '积分类型', '到账积分', '到账状态', '到账时间']],
  [
    { categoryCode: 'consumed', amount: '\u221250', balanceAfterMinor: 5 },
    '积分消耗详情',
    ['记账事项', '积分类型', '记账时间', '记账后余额'],
  ],
] as const)('tells about %j', (more, title, labels) => {
  const { receipt, facts, ...details } = describeRecord(record(more))
  // A purchase has its facts in `receipt`, other records may have them in `facts`.
  expect([details.title, (receipt?.facts ?? facts).map(({ label }) => label)]).toEqual([title, labels])
})
