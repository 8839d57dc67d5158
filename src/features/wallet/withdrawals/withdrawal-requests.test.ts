import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { forgetWithdrawal, resolvePendingWithdrawal, submitWithdrawal } from './withdrawal-requests'

const POST = { path: '/api/v1/withdrawals', method: 'POST' }
const CHECK = { path: '/api/v1/withdrawals/requests/*' }

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => void (phone = await openBuyerPhone('linwan')))
afterEach(() => phone.close())

const entries = () => storage.keys().filter((key) => key.startsWith('lumo.withdrawal.pending.v1.'))
const posts = () => phone.sent.filter(({ path, body }) => path === POST.path && body.clientRequestId)
/** What the server has taken on since the samples. */
async function readTaken(): Promise<number[]> {
  const { items } = (await phone.call(POST.path)) as { items: { clientRequestId: string; amountMinor: number }[] }
  return items
    .filter(({ clientRequestId }) => !clientRequestId.includes('sample'))
    .map(({ amountMinor }) => amountMinor)
}

it.each(['drop-request', 'drop-answer'] as const)('never asks twice for the same money: %s', async (does) => {
  await phone.fail({ ...POST, does, times: 1 })
  await phone.fail({ ...CHECK, does, times: 1 })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'unknown' })
  // Another wish has to wait, also after a restart.
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'unknown' })
  expect(posts()).toHaveLength(1)
  const outcome = await resolvePendingWithdrawal(true)
  expect(outcome).toMatchObject({ kind: 'confirmed', record: { amountCents: 500, method: 'wechat' } })
  expect(new Set(posts().map(({ body }) => body.clientRequestId)).size).toBe(1)
  expect(await readTaken()).toEqual([500])
})

it('tells why money was refused, and lets its creator ask again once that was read', async () => {
  const outcome = await submitWithdrawal(90_000_000, 'wechat')
  expect(outcome).toMatchObject({ kind: 'failed', message: '可提现余额已变化，请重新核对余额和金额后申请' })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'unknown' })
  if (outcome.kind === 'failed' && outcome.pending) await forgetWithdrawal(outcome.pending)
  expect(entries()).toEqual([])
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'confirmed' })
})

it('keeps a request apart from whoever signs in next', async () => {
  await phone.fail({ ...CHECK, does: 'drop-answer' })
  await phone.fail({ ...POST, does: 'drop-answer', times: 1 })
  await submitWithdrawal(500, 'wechat')
  await phone.signInAs('chenmo')
  expect(await resolvePendingWithdrawal(true)).toBeNull()
  await phone.signInAs('linwan')
  expect(await resolvePendingWithdrawal(false)).toMatchObject({ kind: 'unknown' })
})

it('sends nothing that it could not write down', async () => {
  vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  const outcome = await submitWithdrawal(500, 'wechat')
  vi.restoreAllMocks()
  expect([outcome.kind, posts()]).toEqual(['failed', []])
})

it('believes no record of another amount, and leaves a damaged note alone', async () => {
  await phone.fail({ ...POST, does: 'drop-request', times: 1 })
  await phone.fail({ ...CHECK, does: 'drop-request', times: 1 })
  await submitWithdrawal(500, 'wechat')
  const [key = ''] = entries()
  const note = storage.get<object>(key)
  await resolvePendingWithdrawal(true)
  storage.set(key, { ...note, amountCents: 600 })
  expect(await resolvePendingWithdrawal(true)).toMatchObject({ kind: 'unknown' })
  storage.set(key, 'torn')
  expect(await resolvePendingWithdrawal(true)).toEqual({ kind: 'unknown', message: '暂时无法核验原申请，请稍后重试' })
  expect(storage.get(key)).toBe('torn')
})
