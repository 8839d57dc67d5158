import { newKey } from '@/api/send-once'
import { createSerialQueue } from '@/api/serial-queue'
import { serverNowMs } from '@/platform/clock'
import { randomBase36 } from '@/platform/random'
import { LEAST_WITHDRAWAL, pendingWithdrawalJournal, type PendingWithdrawal } from './pending-withdrawal'
import { readRequestFunds } from './withdrawal-calls'
import { captureWithdrawalIdentity, type WithdrawalIdentity } from './withdrawal-identity'
import { checkWithdrawalRequest, failed, postWithdrawal, unknown, type WithdrawalOutcome } from './withdrawal-outcome'
import type { WithdrawalMethod, WithdrawalRecord } from './withdrawal-record'

async function readOpen(identity: WithdrawalIdentity): Promise<PendingWithdrawal | null> {
  const noted = await pendingWithdrawalJournal.read(identity)
  return noted?.refusedAtMs ? null : noted
}

/** The open request of the signed-in person. Fails when it can't be read. */
export async function readPendingWithdrawal(): Promise<PendingWithdrawal | null> {
  const identity = captureWithdrawalIdentity()
  return identity && readOpen(identity)
}

/** For the page that has told how a request ended, and nobody before. */
export async function forgetWithdrawal(pending: PendingWithdrawal): Promise<void> {
  // What the phone doesn't let go of is looked up and told once more.
  await pendingWithdrawalJournal.close(pending).catch(() => undefined)
}

/** Requests whose outcome has a page that was opened, by the withdrawal that it shows. */
const leading = new Map<string, PendingWithdrawal>()
export const expectShownWithdrawal = ({ withdrawalId }: WithdrawalRecord, pending: PendingWithdrawal): void =>
  void leading.set(withdrawalId, pending)

/** For the page on which its owner reads what came of a request. */
export async function forgetShownWithdrawal({ withdrawalId }: WithdrawalRecord): Promise<void> {
  const pending = leading.get(withdrawalId)
  leading.delete(withdrawalId)
  if (pending) await forgetWithdrawal(pending)
}

type Queue = ReturnType<typeof createSerialQueue>
const queues = new Map<string, Queue>()

/** One call after another for each person, across all pages. */
function inTurn<Outcome>(identity: WithdrawalIdentity, work: () => Promise<Outcome>): Promise<Outcome> {
  const key = JSON.stringify([identity.ownerId, identity.serviceScope])
  const queue = queues.get(key) ?? createSerialQueue()
  queues.set(key, queue)
  return queue(work)
}

/** How long after its refusal an earlier try may still arrive. */
const LATE_MS = 2 * 60_000

const newId = (): string => newKey(`wd-${Date.now().toString(36)}-${randomBase36(11)}-${randomBase36(11)}`)

type Wish = Pick<PendingWithdrawal, 'fundsScope' | 'amountCents' | 'method'>

/**
 * What is asked for while a refused request may still arrive goes under the id of that one: the server pays out once for each.
 * Null when it can't arrive any more.
 */
function askUnderSameId(refused: PendingWithdrawal, known: WithdrawalOutcome, wish: Wish): PendingWithdrawal | null {
  const { refusedAtMs = 0, earlierWishes = [], fundsScope, amountCents, method } = refused
  const isOver = known.kind !== 'unknown' || (known.isUnheardOf && serverNowMs() - refusedAtMs > LATE_MS)
  if (isOver || fundsScope !== wish.fundsScope) return null
  return { ...refused, ...wish, earlierWishes: [...earlierWishes, { amountCents, method }] }
}

async function sendNew(
  identity: WithdrawalIdentity,
  amountCents: number,
  method: WithdrawalMethod,
): Promise<WithdrawalOutcome> {
  const { ownerId, serviceScope } = identity
  const refused = await pendingWithdrawalJournal.read(identity)
  if (refused && !refused.refusedAtMs) return unknown()
  const fundsScope = await readRequestFunds()
  if (!fundsScope || !identity.current()) return failed('暂时无法确认申请能力，请重新读取后再试')
  const known = refused && (await checkWithdrawalRequest(identity, refused))
  if (known?.kind === 'confirmed') {
    // It was paid out after all, and its creator has to read so first.
    await pendingWithdrawalJournal.write(known.pending)
    return known
  }
  const wish = { fundsScope, amountCents, method }
  const again = refused && known && askUnderSameId(refused, known, wish)
  const pending: PendingWithdrawal = again ?? { version: 1, ownerId, serviceScope, requestId: newId(), ...wish }
  await pendingWithdrawalJournal.write({ ...pending, refusedAtMs: undefined })
  if (identity.current()) return postWithdrawal(identity, pending)
  await pendingWithdrawalJournal.close(pending)
  return failed('登录状态已更新，请重新确认')
}

/** Asks for money once. While an earlier request is open, nothing is sent. Never fails. */
export async function submitWithdrawal(amountCents: number, method: WithdrawalMethod): Promise<WithdrawalOutcome> {
  if (!Number.isSafeInteger(amountCents) || amountCents < LEAST_WITHDRAWAL) return failed('提现金额至少为 1 元')
  const identity = captureWithdrawalIdentity()
  if (!identity) return failed('请先登录后再申请提现')
  return inTurn(identity, () =>
    sendNew(identity, amountCents, method).catch(() => failed('无法保存或读取申请恢复信息，本次未提交，请稍后重试')),
  )
}

async function resolve(identity: WithdrawalIdentity, retry: boolean): Promise<WithdrawalOutcome | null> {
  const pending = await readOpen(identity)
  if (!pending) return null
  // Somebody else's word can't ask for it.
  if (!identity.current()) return unknown()
  const outcome = await checkWithdrawalRequest(identity, pending)
  if (outcome.kind !== 'unknown' || !retry || !identity.current()) return outcome
  return postWithdrawal(identity, pending)
}

/**
 * What became of the open request; null when there is none. With `retry` it is sent again as it was, unless its end is known.
 * Never fails.
 */
export async function resolvePendingWithdrawal(retry: boolean): Promise<WithdrawalOutcome | null> {
  const identity = captureWithdrawalIdentity()
  if (!identity) return null
  return inTurn(identity, () => resolve(identity, retry).catch(() => unknown('暂时无法核验原申请，请稍后重试')))
}
