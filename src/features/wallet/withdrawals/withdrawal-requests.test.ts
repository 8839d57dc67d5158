/*
 * Sends withdrawals through lost, late, refused and repeated requests, and checks that the same
 * money is never paid out twice. A submit leaves a note in storage that holds back other wishes
 * until its outcome has been read and `forgetWithdrawal` is called.
 * `resolvePendingWithdrawal(true)` may send the request again, while `false` only looks it up.
 * Results are judged from both ends: by what the phone has sent and by what the server has taken
 * on.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import { forgetServerTime, noteServerTime } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import {
  forgetWithdrawal,
  readPendingWithdrawal,
  resolvePendingWithdrawal,
  submitWithdrawal,
} from './withdrawal-requests'

const POST = { path: '/api/v1/withdrawals', method: 'POST' }
/**
 * The look-up of a request by its id. It can settle what a lost POST left open, so a test that
 * needs an unknown outcome fails both.
 */
const CHECK = { path: '/api/v1/withdrawals/requests/*' }

let phone: Awaited<ReturnType<typeof openBuyerPhone>>
beforeEach(async () => void (phone = await openBuyerPhone('linwan')))
afterEach(() => phone.close())

const entries = () => storage.keys().filter((key) => key.startsWith('lumo.withdrawal.pending.v1.'))
/**
 * The list is read from the same path, so the request id in the body is what marks a POST.
 */
const posts = () => phone.sent.filter(({ path, body }) => path === POST.path && body.clientRequestId)
/** What the server has taken on since the samples. */
async function readTaken(): Promise<number[]> {
  const { items } = (await phone.call(POST.path)) as { items: { clientRequestId: string; amountMinor: number }[] }
  return items
    .filter(({ clientRequestId }) => !clientRequestId.includes('sample'))
    .map(({ amountMinor }) => amountMinor)
}

// With `drop-request` the server never got the request, with `drop-answer` it has taken it on. The
// phone can't tell these apart, so both have to end as unknown and block the next wish.
it.each(['drop-request', 'drop-answer'] as const)('never asks twice for the same money: %s', async (does) => {
  await phone.fail({ ...POST, does, times: 1 })
  await phone.fail({ ...CHECK, does, times: 1 })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'unknown' })
  // Another wish has to wait, also after a restart.
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'unknown' })
  // One POST so far: the 900 was never sent.
  expect(posts()).toHaveLength(1)
  const outcome = await resolvePendingWithdrawal(true)
  expect(outcome).toMatchObject({ kind: 'confirmed', record: { amountCents: 500, method: 'wechat' } })
  // Whatever was sent again went under the first id, which is how the server knows it for the same
  // withdrawal.
  expect(new Set(posts().map(({ body }) => body.clientRequestId)).size).toBe(1)
  expect(await readTaken()).toEqual([500])
})

// 90,000,000 fen is ¥900,000, more than the balance. Even a clear refusal holds back the next
// request until `forgetWithdrawal` says that its creator has read it.
it('tells why money was refused, and lets its creator ask again once that was read', async () => {
  const outcome = await submitWithdrawal(90_000_000, 'wechat')
  expect(outcome).toMatchObject({ kind: 'failed', message: '可提现余额已变化，请重新核对余额和金额后申请' })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'unknown' })
  if (outcome.kind === 'failed' && outcome.pending) await forgetWithdrawal(outcome.pending)
  expect(entries()).toEqual([])
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'confirmed' })
})

/**
 * This code isn't in the table of known rejections, so the outcome carries the general message of
 * `REFUSED`.
 */
const UNHEARD_OF = { code: 'unheard_of', does: 'refuse', isFinal: true, times: 1 } as const
const REFUSED = { kind: 'failed', message: '本次提现申请未被受理，请核对后重新申请' }

it.each([403, 409, 422])('ends a request that is refused for a reason that nobody has heard of: %i', async (status) => {
  await phone.fail({ ...POST, ...UNHEARD_OF, status })
  const outcome = await submitWithdrawal(500, 'wechat')
  expect(outcome).toMatchObject(REFUSED)
  if (outcome.kind === 'failed' && outcome.pending) await forgetWithdrawal(outcome.pending)

  await phone.fail({ ...POST, does: 'drop-request', times: 1 })
  // After a 409 the very same would go under the same id, and be refused again.
  expect(await submitWithdrawal(600, 'wechat')).toMatchObject({ kind: 'unknown' })
  // Looking up finds nothing, as the request never arrived, and that isn't a refusal. Only sending
  // it again brings one.
  expect(await resolvePendingWithdrawal(false)).toMatchObject({ kind: 'unknown' })
  await phone.fail({ ...POST, ...UNHEARD_OF, status })
  expect(await resolvePendingWithdrawal(true)).toMatchObject(REFUSED)
})

// The first POST has arrived and only its answer was lost. A 403 for the repeat says nothing about
// that money, so the look-up has to outweigh it.
it('believes no refusal of a request that the server has taken on before', async () => {
  await phone.fail({ ...POST, does: 'drop-answer', times: 1 })
  await phone.fail({ ...CHECK, does: 'drop-request', times: 2 })
  await submitWithdrawal(500, 'wechat')
  await phone.fail({ ...POST, ...UNHEARD_OF, status: 403 })
  expect(await resolvePendingWithdrawal(true)).toMatchObject({ kind: 'confirmed' })
})

/** The first try is slow: its creator has given it up, sent it again and read that it was refused. Gives its arrival. */
async function refuseBeforeArrival(status: number) {
  const client = getConsumerApiClient()
  // Bound before the spy is set, so that look-ups still get through and `arrive` can later send
  // the kept POSTs for real.
  const request = client.request.bind(client)
  const late: Parameters<typeof request>[] = []
  const way = vi.spyOn(client, 'request').mockImplementation(async (...call) => {
    if (call[1]?.method !== 'POST') return request(...call)
    late.push(call)
    throw new ApiClientError('timeout', 'lost')
  })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'unknown' })
  way.mockRestore()
  await phone.fail({ ...POST, does: 'refuse', status, code: 'unheard_of', times: 1 })
  const refused = await resolvePendingWithdrawal(true)
  if (refused?.kind === 'failed' && refused.pending) await forgetWithdrawal(refused.pending)
  // Delivers the first try with its old body and id, after the phone has already dealt with the
  // refusal.
  const arrive = async (): Promise<void> => {
    for (const call of late) await request(...call)
  }
  return { refused, arrive }
}

// Forgetting a refused request unlocks the form but doesn't retire its id. The new request for 500
// therefore meets the withdrawal that the late try has made, and the server's list holds 500 once.
it.each([403, 409, 429])(
  'pays out once when the first try arrives after the second was refused: %i',
  async (status) => {
    const { refused, arrive } = await refuseBeforeArrival(status)
    await arrive()
    // Whoever was told "refused" asks anew. Whoever was told "open" has it sent again.
    const end =
      refused?.kind === 'failed' ? await submitWithdrawal(500, 'wechat') : await resolvePendingWithdrawal(true)
    expect([end?.kind, await readTaken()]).toEqual(['confirmed', [500]])
  },
)

// Both wishes share one id, so whichever arrives first is paid. With `isDone` the 500 is through
// before the 900 is asked for, and comes back as the answer to it; otherwise the 900 wins and the
// 500 adds nothing.
it.each([
  { status: 409, isDone: true, paid: 500 },
  { status: 409, isDone: false, paid: 900 },
  { status: 429, isDone: false, paid: 900 },
])(
  'pays out once when the server refuses what the web view has repeated while it is at work on the first: %o',
  async ({ status, isDone, paid }) => {
    const client = getConsumerApiClient()
    const request = client.request.bind(client)
    let finish = async (): Promise<unknown> => undefined
    // The first call goes through. The second, the POST, is kept in `finish` while the phone is
    // told that it was refused; later calls reach the client as usual.
    vi.spyOn(client, 'request')
      .mockImplementationOnce(request)
      .mockImplementationOnce((...call) => {
        finish = () => request(...call)
        throw new ApiClientError('conflict', 'busy', { status, serverCode: 'unheard_of' })
      })
    const refused = await submitWithdrawal(500, 'wechat')
    expect(refused).toMatchObject(REFUSED)
    if (refused.kind === 'failed' && refused.pending) await forgetWithdrawal(refused.pending)
    // Or it takes longer than the creator to ask anew.
    if (isDone) await finish()
    expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'confirmed', record: { amountCents: paid } })
    // Where it has already run, this delivers the same request once more, which mustn't pay again
    // either.
    await finish()
    expect(await readTaken()).toEqual([paid])
  },
)

// Each refusal is forgotten before the next amount is tried. All three amounts go under a single
// id, so even a refused one that turned up late couldn't be paid on top of the 900.
it('locks nothing while the server takes no requests', async () => {
  await phone.fail({ ...POST, does: 'refuse', status: 429, code: 'unheard_of', times: 2 })
  for (const amountCents of [500, 600]) {
    const refused = await submitWithdrawal(amountCents, 'wechat')
    expect(refused).toMatchObject(REFUSED)
    if (refused.kind === 'failed' && refused.pending) await forgetWithdrawal(refused.pending)
  }
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'confirmed' })
  expect([new Set(posts().map(({ body }) => body.clientRequestId)).size, await readTaken()]).toEqual([1, [900]])
})

it('pays out once when another amount is asked for while a refused try is on its way', async () => {
  const { arrive } = await refuseBeforeArrival(409)
  // Nothing is locked meanwhile.
  expect([await readPendingWithdrawal(), await resolvePendingWithdrawal(false)]).toEqual([null, null])
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'confirmed', record: { amountCents: 900 } })
  // The late 500 carries the id that the 900 has used up, so nothing more is paid.
  await arrive()
  expect(await readTaken()).toEqual([900])
})

it('takes what was asked for first as the answer when that arrives just before another amount', async () => {
  const { arrive } = await refuseBeforeArrival(409)
  await arrive()
  await phone.fail({ ...POST, does: 'drop-answer', times: 1 })
  await phone.fail({ ...CHECK, does: 'drop-request', times: 2 })
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'unknown' })
  // The server holds 500 by wechat under this id, while the note now asks for 900 by alipay. The
  // record is accepted because the note also keeps the earlier wishes, and 500 by wechat is one of
  // them.
  const end = await resolvePendingWithdrawal(false)
  expect(end).toMatchObject({ kind: 'confirmed', record: { amountCents: 500, method: 'wechat' } })
  expect(await readTaken()).toEqual([500])
})

// Moves the clock on by 121 seconds. The refused try is then too old to be reckoned with, so the
// second request gets an id of its own: two ids in all.
it('asks under a new id once a refused try can’t arrive any more', async () => {
  await refuseBeforeArrival(409)
  const now = Date.now()
  vi.spyOn(Date, 'now').mockReturnValue(now + 121_000)
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject({ kind: 'confirmed' })
  vi.restoreAllMocks()
  expect(new Set(posts().map(({ body }) => body.clientRequestId)).size).toBe(2)
})

it('pays out once when the phone’s clock is set right while a refused try is on its way', async () => {
  // With the server's time noted, the age of a refusal no longer hangs on `Date.now`. The jump of
  // a whole day below would otherwise make the refused try look long expired, and the 900 would go
  // under a new id beside the late 500. The noted time is cleared afterwards, so other tests can
  // move the clock again.
  noteServerTime(Date.now(), performance.now())
  onTestFinished(forgetServerTime)
  const { arrive } = await refuseBeforeArrival(409)
  const now = Date.now()
  vi.spyOn(Date, 'now').mockReturnValue(now + 86_400_000)
  onTestFinished(() => void vi.restoreAllMocks())
  expect(await submitWithdrawal(900, 'alipay')).toMatchObject({ kind: 'confirmed' })
  await arrive()
  expect(await readTaken()).toEqual([900])
})

it('ends a request that was rejected later, for any reason', async () => {
  await phone.fail({ ...POST, does: 'drop-answer', times: 1 })
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  vi.spyOn(client, 'request').mockImplementation(async (...call) => {
    const reply = await request(...call)
    // Only a confirmed answer is rewritten as rejected; the rest passes unchanged. As the POST's
    // own answer is lost, the refusal has to come from the look-up.
    if (!isObjectRecord(reply.data) || reply.data.status !== 'confirmed') return reply
    return { ...reply, data: { ...reply.data, status: 'rejected', errorCode: 'unheard_of' } }
  })
  expect(await submitWithdrawal(500, 'wechat')).toMatchObject(REFUSED)
  vi.restoreAllMocks()
})

it('keeps a request apart from whoever signs in next', async () => {
  await phone.fail({ ...CHECK, does: 'drop-answer' })
  await phone.fail({ ...POST, does: 'drop-answer', times: 1 })
  await submitWithdrawal(500, 'wechat')
  await phone.signInAs('chenmo')
  // Null and not `unknown`: chenmo isn't held up by linwan's request, and the note is still there
  // when linwan returns.
  expect(await resolvePendingWithdrawal(true)).toBeNull()
  await phone.signInAs('linwan')
  expect(await resolvePendingWithdrawal(false)).toMatchObject({ kind: 'unknown' })
})

// The note has to be written before the POST, or a restart could lose sight of money already asked
// for. As nothing was sent, the outcome is `failed`, which locks nothing.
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
  // The server has 500 under this id. With the note changed to 600 the record matches no wish, so
  // it isn't taken as an answer.
  storage.set(key, { ...note, amountCents: 600 })
  expect(await resolvePendingWithdrawal(true)).toMatchObject({ kind: 'unknown' })
  // A note that can't be read may still stand for money under way, so it is neither deleted nor
  // overwritten, and the request stays unknown.
  storage.set(key, 'torn')
  expect(await resolvePendingWithdrawal(true)).toEqual({ kind: 'unknown', message: '暂时无法核验原申请，请稍后重试' })
  expect(storage.get(key)).toBe('torn')
})
