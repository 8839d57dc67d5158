/*
 * Checks how packages and ledger lines are decoded and how the ledger's query is built, with the
 * API client's request replaced by a fixed answer. No test reaches a server.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchPointPackages } from './point-packages'
import { fetchPointsLedger, type LedgerQuery } from './points-ledger'

// Gives the client its real request back, so no answer leaks into the next test.
afterEach(() => void vi.restoreAllMocks())

const serve = (data: unknown) =>
  vi
    .spyOn(getConsumerApiClient(), 'request')
    .mockResolvedValue({ data, status: 200, requestId: '1', headers: new Headers() })

it('sells the cheapest package first, and none without points or price', async () => {
  const offer = (packageId: string, pointsGranted: number, priceCnyMinor: number) => ({
    packageId,
    pointsGranted,
    priceCnyMinor,
  })
  // The dearer offer comes first to prove the sorting. The zero price and the blank id each drop
  // their own entry and leave the others.
  serve({ items: [offer('b', 600, 5000), offer('free', 1, 0), offer('a', 60, 600), offer(' ', 1, 1)] })
  expect(await fetchPointPackages()).toMatchObject([{ id: 'a' }, { id: 'b' }])
})

it.each<[LedgerQuery, string]>([
  [{ kind: 'increase' }, 'kind=increase&includeFailedPurchases=true&category=all&sort=desc&pageSize=20'],
  [{ kind: 'increase', category: 'activity' }, 'kind=increase&category=activity&sort=desc&pageSize=20'],
  [{ kind: 'consume', cursor: 'c' }, 'kind=consume&category=all&sort=desc&pageSize=20&cursor=c'],
])('asks for %j', async (query, text) => {
  // The expected texts also show that a false flag and an empty cursor are left out of the query.
  const request = serve({ items: [] })
  await fetchPointsLedger(query)
  expect(request).toHaveBeenCalledWith(`/api/v1/points/ledger?${text}`)
})

it('names every line of the account', async () => {
  const posting = {
    postingId: 'p',
    operation: 'x',
    category: '退款',
    categoryCode: 'refunded',
    signedAmountMinor: -20,
    createdAt: 'soon',
  }
  const welcome = { ...posting, operation: 'points.welcome_grant', categoryCode: 'activity', signedAmountMinor: 1200 }
  const failed = { recordType: 'failedPurchase', orderId: 'o', createdAt: '2026-03-07T09:05:00Z' }
  // The last entry has an unlisted category code and is dropped; hasMore of 1 isn't true and reads
  // as false.
  serve({ items: [posting, welcome, failed, { ...posting, categoryCode: 'other' }], hasMore: 1 })
  expect(await fetchPointsLedger({ kind: 'increase' })).toMatchObject({
    hasMore: false,
    nextCursor: null,
    openReservations: [],
    items: [
      { title: '退款积分回收', amount: '\u221220', category: '退款回收', occurredAt: '时间未知' },
      { title: '新用户欢迎积分', sourceLabel: '新用户免费积分赠送', amount: '+1,200' },
      { id: 'failed-purchase:o', amount: '支付失败', failedOrderId: 'o' },
    ],
  })
  // An answer without a list is an error, not an empty page.
  serve({})
  await expect(fetchPointsLedger({ kind: 'consume' })).rejects.toThrow('points_ledger_invalid')
})
