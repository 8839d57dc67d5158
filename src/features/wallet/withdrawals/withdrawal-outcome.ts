import { failureFacts, refuseCall } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { lookUp, sendOnce, type Outcome } from '@/api/send-once'
import { isObjectRecord } from '@/lib/object-record'
import { serverNowMs } from '@/platform/clock'
import type { PendingWithdrawal } from './pending-withdrawal'
import type { WithdrawalIdentity } from './withdrawal-identity'
import { decodeWithdrawalRecord, type WithdrawalRecord } from './withdrawal-record'

export const WITHDRAWAL_PENDING_MESSAGE = '申请结果待核验，请查询原申请。核验完成前不会创建另一笔申请。'

/** `pending` is what was sent. Call `forgetWithdrawal` once a page has told how it ended. */
export type WithdrawalOutcome =
  | { kind: 'confirmed'; record: WithdrawalRecord; pending: PendingWithdrawal }
  | { kind: 'failed'; message: string; pending?: PendingWithdrawal }
  /** It may have worked, so nothing else can be asked for. `isUnheardOf`: the server hasn't got it, or not yet. */
  | { kind: 'unknown'; message: string; isUnheardOf?: boolean }

export const failed = (message: string) => ({ kind: 'failed', message }) as const
export const unknown = (message = WITHDRAWAL_PENDING_MESSAGE) => ({ kind: 'unknown', message }) as const

const REJECTIONS: ReadonlyMap<unknown, string> = new Map([
  ['insufficient_available', '可提现余额已变化，请重新核对余额和金额后申请'],
  ['invalid_amount', '提现金额不符合要求，请修改后重新申请'],
  ['invalid_destination', '提现方式无效，请重新选择'],
  ['invalid_owner', '申请账号无效，请重新登录后申请'],
  ['risk_rejected', '本次提现未通过审核，请核对账号信息后再申请'],
  ['validation_error', '提现信息不完整或格式不正确，请修改后重新申请'],
])

/** What its creator reads. */
function outcomeOf(outcome: Outcome<WithdrawalRecord> | null, sent: PendingWithdrawal): WithdrawalOutcome {
  // The server may still take on what it hasn't heard of yet: the note then stays.
  const isLate = outcome?.kind === 'refused' && outcome.isUnheardOf
  const pending = { ...sent, refusedAtMs: isLate ? (sent.refusedAtMs ?? serverNowMs()) : undefined }
  if (outcome?.kind === 'done') return { kind: 'confirmed', record: outcome.data, pending }
  if (outcome?.kind !== 'refused') return { ...unknown(), isUnheardOf: outcome === null }
  const reason = REJECTIONS.get(failureFacts(outcome.error).serverCode)
  return { ...failed(reason ?? '本次提现申请未被受理，请核对后重新申请'), pending }
}

/** Null when the answer is about another request. */
const answerTo = (data: unknown, { requestId, fundsScope }: PendingWithdrawal) =>
  isObjectRecord(data) && data.clientRequestId === requestId && data.fundsScope === fundsScope ? data : null

/** Null unless it is what was asked for, now or before under the same id. */
function matchRecord(value: unknown, pending: PendingWithdrawal): WithdrawalRecord | null {
  const wire = isObjectRecord(value) ? value : {}
  const isAskedFor = [pending, ...(pending.earlierWishes ?? [])].some(
    ({ amountCents, method }) => wire.amountMinor === amountCents && wire.destinationType === method,
  )
  return isAskedFor && wire.ownerId === pending.ownerId ? decodeWithdrawalRecord(wire) : null
}

async function ask(identity: WithdrawalIdentity, pending: PendingWithdrawal): Promise<Outcome<WithdrawalRecord>> {
  // Somebody else's look tells nothing.
  if (!identity.current()) return { kind: 'open' }
  const { data } = await getConsumerApiClient().request(
    `/api/v1/withdrawals/requests/${encodeURIComponent(pending.requestId)}?funds_scope=${pending.fundsScope}`,
    { headers: { 'Cache-Control': 'no-cache, no-store', Pragma: 'no-cache' } },
  )
  const answer = identity.current() ? answerTo(data, pending) : null
  const record = answer?.status === 'confirmed' ? matchRecord(answer.withdrawal, pending) : null
  if (record) return { kind: 'done', data: record }
  if (answer?.status !== 'rejected') return { kind: 'open' }
  return { kind: 'refused', error: { serverCode: answer.errorCode } }
}

/** Looks up what became of a request, and sends nothing. */
export const checkWithdrawalRequest = async (
  identity: WithdrawalIdentity,
  pending: PendingWithdrawal,
): Promise<WithdrawalOutcome> => outcomeOf(await lookUp(() => ask(identity, pending)), pending)

/**
 * For a request that was refused before, as its creator has read. "Not now" only says so once more: they may go on asking, since
 * whatever they ask for next goes under the same id.
 */
function refuseAgain(error: unknown): never {
  const { status, serverCode } = failureFacts(error)
  throw status === 429 ? refuseCall('rate_limited', 'refused again', { status: 409, serverCode }) : error
}

/** The same request is the same withdrawal, however often it is sent. */
export async function postWithdrawal(
  identity: WithdrawalIdentity,
  pending: PendingWithdrawal,
): Promise<WithdrawalOutcome> {
  const body = {
    clientRequestId: pending.requestId,
    expectedFundsScope: pending.fundsScope,
    amountMinor: pending.amountCents,
    destinationType: pending.method,
    // Nobody types an account: the money goes to the one that belongs to the user.
    destinationToken: 'consumer-bound-internal-intent',
  }
  async function send(): Promise<WithdrawalRecord> {
    const order = { method: 'POST', body: JSON.stringify(body) }
    const sent = getConsumerApiClient().request('/api/v1/withdrawals', order)
    const { data } = await (pending.refusedAtMs ? sent.catch(refuseAgain) : sent)
    const record = identity.current() && answerTo(data, pending) ? matchRecord(data, pending) : null
    if (!record) throw new Error('withdrawal_unconfirmed')
    return record
  }
  return outcomeOf(await sendOnce({ key: pending.requestId, send, ask: () => ask(identity, pending) }), pending)
}
