/*
 * Checks how answers of the server become sums, balances, records and capabilities. The tests of
 * decoders pass raw data in directly. Those of calls go through `answer`, which replaces the
 * client's `request`, so no network is needed.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { formatSignedYuan } from '../payments/money-texts'
import { decodeAdvertisingEarnings } from './earnings-entries'
import { fetchWithdrawalSnapshot, readWithdrawalCapability } from './withdrawal-calls'
import { decodeWithdrawalRecord } from './withdrawal-record'

afterEach(() => vi.restoreAllMocks())

/**
 * `byPath` runs at each request, so a test can change what is answered between two calls.
 */
const answer = (byPath: (path: string) => unknown) =>
  vi
    .spyOn(getConsumerApiClient(), 'request')
    .mockImplementation(async (path) => ({ data: byPath(path), status: 200, requestId: '1', headers: new Headers() }))

/**
 * A record that can be read. The tests spread it and change only the field that they are about.
 */
const wire = {
  withdrawalId: 'w',
  amountMinor: 5000,
  destinationType: 'wechat',
  state: 'submitted',
  createdAt: '2026-03-07T09:05:00Z',
}
const posting = (postingId: string, signedAmountMinor: number, createdAt: string) => ({
  postingId,
  signedAmountMinor,
  createdAt,
})

// The first posting falls at 23:59:59 on 6 March in Beijing, the second at 00:30 on the 7th. The
// third is on the 7th as well, so that day has 300 - 1530 = -1230 fen.
it('adds up what advertising brought by the days of Beijing', () => {
  const days = decodeAdvertisingEarnings([
    posting('a', 500, '2026-03-06T15:59:59Z'),
    posting('b', 300, '2026-03-06T16:30:00Z'),
    posting('c', -1530, '2026-03-07T09:00:00+08:00'),
  ])
  expect(days.map(({ occurredLabel, amountCents }) => `${occurredLabel} ${formatSignedYuan(amountCents)}`)).toEqual([
    '2026/03/07 ¥-12.30',
    '2026/03/06 ¥5.00',
  ])
})

// The last column needs to be only a part of the error's message, as `toThrow` looks for a text
// within it.
it.each<[name: string, items: unknown, why: string]>([
  [
    'one that stands there twice',
    [posting('a', 1, '2026-03-06T00:00:00Z'), posting('a', 1, '2026-03-06T00:00:00Z')],
    'repeated',
  ],
  ['a time without its zone', [posting('a', 1, '2026-03-06T00:00:00')], 'Invalid format'],
  ['no list', undefined, 'Expected Array'],
])('shows no sum of %s', (_name, items, why) => {
  expect(() => decodeAdvertisingEarnings(items)).toThrow(why)
})

it('shows no balance that is not one, and leaves out only the records that it cannot read', async () => {
  let availableMinor = 0
  // Zero is a balance and passes, while -1 makes the whole call fail. Of the two records only the
  // readable one is left, and the expected list also fixes their number.
  answer(() => ({ availableMinor, items: [{ ...wire, destinationType: 'odd' }, wire] }))
  expect(await fetchWithdrawalSnapshot(false)).toMatchObject({
    availableAmountCents: 0,
    records: [{ status: 'processing' }],
  })
  availableMinor = -1
  await expect(fetchWithdrawalSnapshot(false)).rejects.toThrow('Invalid value')
})

// A reason that is only an id gives way to a general text, and a known code is put into words.
// Other text is shown for a failed withdrawal, but not for one that was only submitted.
it.each<[state: string, riskReasonCode: string | undefined, reason: string | null]>([
  ['failed', 'f5cf1c2e-8a41-4b7c-9d20-5e1f0a7b3c01', '提现未执行'],
  ['failed', '收款账号未实名', '收款账号未实名'],
  ['submitted', 'payout_provider_unavailable', '真实出金 Provider 未接通，当前仅处于内部审核状态'],
  ['submitted', '收款账号未实名', null],
])('says why nothing was paid out: %s, %s', (state, riskReasonCode, failureReason) => {
  expect(decodeWithdrawalRecord({ ...wire, state, riskReasonCode })).toMatchObject({ failureReason })
})

// The first and last rows differ only in the receipt version, so that alone changes the reason.
// The first two differ only in where the funds are.
it.each([
  [{ receiptVersion: 1, fundsScope: 'real' }, 'payout_provider_unavailable'],
  [{ receiptVersion: 1, fundsScope: 'sandbox' }, 'finance_sandbox'],
  [{ receiptVersion: 2, fundsScope: 'real' }, 'request_recovery_unavailable'],
])('takes requests as the server says: %o', async (data, reasonCode) => {
  answer(() => data)
  expect(await readWithdrawalCapability()).toMatchObject({ reasonCode })
})
